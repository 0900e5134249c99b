/**
 * Programs that work with the files and processes of this computer, and at most read from the web. All others ask before they do
 * more than look: nobody could list everything that sends something or takes it away.
 */

/** Whatever they are told. */
const LOCAL = {
  shell: `: [ [[ alias bg break builtin caller cd chdir code command continue deactivate declare dirs disown echo env eval exit explorer export false fg
    getopts hash help jobs let local logout mapfile open popd printf pushd pwd read readarray readonly return script set shift shopt sleep suspend times
    tmux trap true type typeset ulimit umask unalias unset wait xdg-open`,
  'files, archives and servers of this computer': `7z 7za 7zr aapt age air apksigner ar asar basename brotli bunzip2 bzip2 cal chgrp chmod chown clear col
    compress cp createdb date detox df dig dir dirname dmesg du dust expr eza fd fdfind file find free fuser gdb getconf getent getfacl getopt godot
    gunicorn gunzip gzip hd host hostname htop http-server id initdb install ip journalctl kill-port last ldd less live-server ln locale locate ls
    lsb_release lsblk lscpu lsof lspci lsusb lz4 lzip lzma man mkdir mkfifo mktemp more mount move mv mysqld nginx nproc nslookup nvidia-smi par2 patch
    pbcopy perf pg_ctl pg_isready pidof pigz ping pmap postgres puma rackup ps pstree pv py-spy rar readlink realpath redis-server ren rename seq serve
    setfacl shred sidekiq split ss stty sync sysctl system_profiler tar tasklist tee top touch tput tracepath traceroute tree truncate tty uname unar
    uncompress unlink unrar unxz unzstd uptime users uvicorn ver view w whatis whereis which who whoami whois xattr xcopy xz yes zip zipalign zstd`,
  text: `ack ag aspell awk base32 base64 bat bc cat clickhouse-local cloc cmp column comm cut dc delta difft ed emacs envsubst expand fold fzf gawk head
    hexyl hledger hunspell iconv join jq ledger look mawk mdb-export miller mlr nano nl nvim od paste pr printenv q rev rg sd sed shuf sort sqlite-utils
    strings tac tail tokei tr uniq uuidgen vale vi vim wc xq xsltproc xsv xxd yj yq`,
  'compilers and languages': `as autoconf automake autoreconf bison c++ c89 c99 cc clang clang++ clang-tidy cpp crystal ctags cython elixir elixirc emcc erl
    erlc flatc flex fpc g++ gcc gcov gfortran ghc ghci ghdl goimports groovy guile iex iverilog jar javac javadoc javap jshell julia kicad kotlin kotlinc ld
    lean lemon llc luajit m4 mpy-cross msbuild nasm ngspice nim nm objcopy ocaml ocamlc ocamlfind ocamlopt perldoc pkgconf protoc pygmentize pyinstaller
    qemu-system-x86_64 qmake racket raku readelf rustc scala scalac size strip swiftc swipl ts-node tsc v verilator wine yosys`,
  'tests and formatters': `autoflake autopep8 ava bandit behave biome black c8 ccache checkstyle conventional-changelog cookiecutter copier coverage cpx
    cspell cucumber cypress degit del-cli detekt dprint eslint_d flake8 genhtml git-cliff gitleaks graphql-codegen interrogate isort jasmine jest
    jscodeshift jscpd jsdoc karma knip kubeconform kubeval kustomize lcov lighthouse lint-staged madge microbundle mocha msgcat msginit mypy ncc ncu nose2
    nox npm-check-updates nyc openapi-generator openapi-typescript pa11y patch-package phpcbf phpcs phpstan pint pipdeptree pipreqs pkg playwright postcss
    prettier prove psalm puppeteer pydeps pydocstyle pyright pyupgrade radon remark rimraf rubocop ruff scc shadcn sort-package-json source-map-explorer
    sqlc sqlfluff standard standard-version standardrb swc terser testcafe tox ts-prune tsd tsdown ty typedoc typos uglifyjs unbuild vue vue-tsc xo yapf`,
  documents: `antiword asciidoctor biber bibtex catdoc chktex d2 detex djvutxt dot dvisvgm ebook-convert ebook-meta fdp ghostscript gnuplot groff gs
    languagetool libreoffice localc lowriter luatex makeglossaries makeindex marp mermaid mmdc mutool neato ocrmypdf pandoc plantuml prince qpdf quicktype
    reveal-md slidev soffice ssconvert tectonic tesseract tidy tlmgr typst unoconv unpaper unrtf weasyprint wkhtmltoimage wkhtmltopdf`,
  'pictures and models': `admesh animate assimp blender cjxl compare composite convert cwebp dcraw dwebp exiv2 fc-cache fc-list fc-match fontforge fonttools
    freecad freecadcmd gimp gltf-transform heif-convert identify import inkscape krita magick meshlabserver mogrify montage openscad optipng oxipng potrace
    prusa-slicer pyftsubset qrencode rembg rsvg-convert screencapture scrot sips slic3r vips`,
  'sound and film': `aplay arecord auto-editor espeak-ng eyed3 ffplay ffprobe film flac fluidsynth id3v2 lame lilypond manim mscore musescore opusenc piper
    qt-faststart rubberband say sox soxi videotools whisper whisperx x264 x265 youtube-dl yt-dlp`,
  'science and data': `bamtools bcftools bedtools blastn blastp bowtie2 bwa cdo cutadapt fastp fastqc featurecounts gatk gmt gmx gp hisat2 ipython iqtree
    jupytext kallisto kraken2 llama mafft makeblastdb matlab minimap2 multiqc muscle nbconvert nextflow obabel octave orca osmium papermill pdal picard pspp
    qgis_process r root rscript salmon samtools scilab seqkit seqtk snakemake streamlit tensorboard tippecanoe trimmomatic units vcftools z3`,
  PowerShell: `% ? ac clc copy cpi findstr fl foreach ft gal gc gci gcm gi gl gm group gu gv icacls ipcsv measure mi nal oh rni rvpa sal select sl where`,
};
const NAMES = new Set(Object.values(LOCAL).join(' ').split(/\s+/));
/** Called by the kind of file that they work with, by what they turn into what, by the processor that they build for, or by what they do. */
const KINDS =
  /^(?:avif|csv|epub|exif|gdal|gif|h5|html|jpe?g|json|latex|llvm|markdown|mkv|mp[34]|nc[a-z]{2}$|ogr|pdf|png|svg|tex|tiff?|wav|webp|xlsx?|xml|yaml)|^(?:aarch64|arm|avr|create|jupyter|sphinx|i686|riscv\w*|x86_64|xtensa)-|^[a-z]+2[a-z]+$|(?:.config|.format|check|checker|diff|dump|fixer|fmt|gettext|grep|info|latex|lint|linter|spec|stat|sum|test|unit)$|^(?:z|bz|xz|lz|zstd)(?:cat|less|more)$/;
const CMDLETS =
  /^(?:compare|convert|convertfrom|convertto|find|foreach|get|group|join|measure|pop|push|read|receive|resolve|select|show|sort|split|tee|test|trace|wait|where|write)-[a-z]+$|^format-(?:custom|hex|list|table|wide)$|^[a-z]+-(?:alias|archive|clipboard|clixml|content|csv|date|\w*event|excel|expression|\w*file|gridview|guid|host|item|job|location|member|module|null|object|process|psdebug|sleep|strictmode|string|timespan|type|variable)$/;
/** "gcc-12", "marp-cli" */
const shortened = (name: string) => name.replace(/-cli$|-?\d[\d.]*$/, '');
export const isHarmless = (name: string) => NAMES.has(name) || NAMES.has(shortened(name)) || KINDS.test(name) || CMDLETS.test(name);

/** They build, run or manage a project, and may do anything but a few steps that most of them know by the same names. */
export const TOOLS =
  'act airflow alembic ant arduino-cli artisan astro bazel bazelisk bower buck2 buf bumpver bundle cabal cap capacitor carthage celery changeset clj clojure ' +
  'cmake colima composer conan configure console cpack ctest dart datasette dbmate dbt django-admin docusaurus dub dune electron electron-forge eleventy elm ' +
  'esbuild expo fastapi flask flit flutter gatsby gleam gmake goose goreleaser gradio gradle gradlew grunt gulp hatch hg hugo invoke ionic jbang jekyll jj ' +
  'jupyter just kind knex lake lein lerna liquibase luarocks mage make manage.py mdbook meson migrate mill minikube mix mkdocs mvn mvnw nest next ng ninja ' +
  'nodemon npm-run-all nuget nuxi nuxt nx ollama opam parcel pdm pelican pio pipenv platformio pm2 pod poe pre-commit quarto rails rake react-native ' +
  'react-scripts rebar3 remix rollup run-p run-s rush rye sass sbt scons scrapy sequelize sequelize-cli spago sqlx stack storybook supabase svelte-kit svn ' +
  'swift symfony tailwindcss task tauri trunk tsup tuist turbo twine typeorm vagrant vite vitepress vsce vue-cli-service wasm-pack webpack xcodebuild yo zig ' +
  'zola';

/** They bring programs to this computer, and take them away. */
export const PACKAGES =
  'apk apt apt-cache apt-file apt-get asdf brew choco corepack cpanm dnf dpkg flatpak fnm n nix nix-build nix-shell nvm pacman pip-compile pip-sync port ' +
  'pyenv rbenv rpm rustup scoop virtualenv volta winget yum zypper';

/** Steps that only look, as most tools call them. */
const LOOKS =
  /^\/?(?:[\w-]+:)?(?:cat|check|current|describe|diff|doctor|enum|explain|filter|format|fmt|get|graph|head|help|history|info|inspect|kustomize|lint|list|logs?|ls|offline|outputs?|ping|plan|preview|ps|pull|query|render|search|show|stat|status|synth|tail|template|top|validate|verify|versions?|view|whoami)(?:-[\w-]+)?$/i;
/** Beside these, such a word is only a name. */
const ACTS =
  /(?:^|[-:])(?:add|annotate|apply|call|clear|copy|cordon|create|delete|deploy|destroy|drain|edit|exec|(?:un)?install|kill|post|publish|purge|push|put|remove|restart|rm|rollback|scale|send|set|share|start|stop|terminate|up|update|upgrade|upload)(?:$|-)/i;
const SECRETS = /secret|token|credential|passw|decrypt|raw|reveal/i;
/** "cp s3://b a" brings something here. */
const FETCHES = /(?:^| )(?:copy|copyto|cp|s3 sync)(?: -\S+)* [\w-]{2,}:\S* (?!-|[\w-]{2,}:)\S+(?= -|$)/;

/** Whether any program, even one that nobody knows, takes nothing away and hands nothing out when it is told this. */
export function onlyLooks(args: readonly string[]): boolean {
  // What follows most options may be their value.
  const steps = args
    .filter((word, index) => !word.startsWith('-') && !/^--?(?!-|(?:debug|json|quiet|user|verbose|[qvy])$)[\w-]+$/.test(args[index - 1] ?? ''))
    .slice(0, 3);
  const at = steps.findIndex((word) => LOOKS.test(word));
  const text = args.join(' ');
  return (
    (at >= 0 && !steps.some((word, index) => ACTS.test(word) && (index < at || word !== 'deploy')) && !SECRETS.test(text)) ||
    /^(?:dev|emulators:\w+|init|listen)(?: |$)|^-[hlvV]$|^version$|(?:^|(?:^| )[^- ]\S* )--(?:help|syntax-check|version)$/.test(text) ||
    FETCHES.test(text)
  );
}
