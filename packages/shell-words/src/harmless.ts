/**
 * Programs that work with the files and processes of this computer, and at most read from the web. All others ask before they do
 * more than look: nobody could list everything that sends something or takes it away.
 */

/** Whatever they are told. */
const LOCAL = {
  shell: `: [ [[ alias bg break builtin caller cd chdir command continue deactivate declare dirs disown echo env eval exit explorer export false fg
    getopts hash help jobs let local logout mapfile open popd printf pushd pwd read readarray readonly return script set shift shopt sleep suspend times
    tmux trap true type typeset ulimit umask unalias unset wait xdg-open`,
  'files, archives and servers of this computer': `7z 7za 7zr aapt age air apksigner ar asar brotli cabextract cal chgrp chmod chown clear col compress cp
    createdb date detox df dig dir ditto dmesg du dust emulator exa expr eza fd file free fuser gdb getconf getent getfacl getopt godot gunicorn hd host
    http-server hypercorn id initdb innoextract install ip journalctl kill-port last ldd less live-server ln locale lz4 lzma man md mdls mkdir mkfifo
    mktemp mmv mongod more mount move mtr mv mysqld nginx nproc nslookup nvidia-smi par2 patch pbcopy perf pg_ctl pg_dumpall pg_isready pgbench pidof pigz
    ping plutil pmap postgres ps pstree puma pv py-spy rar readlink realpath redis-server ren seq serve setfacl shred sidekiq split ss stty sw_vers sync
    system_profiler tasklist tee touch tput tracepath traceroute tree truncate tty unar uncompress unlink unrar unzstd uptime users uvicorn vacuumdb
    ver view w whatis whereis which who whoami whois xattr xcopy yes zipalign zstd`,
  'compilers and languages': `antlr4 as autoconf automake autoreconf bindgen bison c++ c89 c99 cc cpp crystal csc ctags cython elixir elixirc emcc erl erlc
    escript flatc flex fpc g++ gcc gcov gfortran ghc ghci ghdl gofumpt goimports groovy guile iex irb iverilog jar jarsigner jdeps jlink jpackage jshell julia
    kicad kotlin kotlinc ld lean lemon llc luac luajit m4 mockgen mono mpy-cross msbuild nasm ngspice nim nm nuitka objcopy pkgconf protoc pygmentize
    pyinstaller qemu-system-x86_64 qmake racket raku ranlib readelf runghc runhaskell rustc sbcl scala scalac size solc strip swiftc swipl tcc thrift
    ts-node tsc upx v valac verilator vvp windres wine xcodegen yacc yasm yosys`,
  'tests and formatters': `autoflake autopep8 ava bandit behave biome black brakeman c8 ccache checkstyle conventional-changelog 
    coverage cspell cucumber cypress degit del-cli detekt dialyzer dive dlv dprint eslint_d flake8 genhtml git-cliff gitleaks graphql-codegen husky
    interrogate isort jasmine jest jscodeshift jscpd karma kernprof knip kubeconform kubeval kustomize lcov lighthouse lint-staged madge memray microbundle
    mocha mypy ncc ncu nose2 nox npm-check-updates nyc pa11y patch-package pest phan pint pipdeptree pipreqs playwright postcss prettier prove psalm
    puppeteer pydeps pydocstyle pyright pyupgrade radon rector remark rimraf robot rubocop ruff scc shadcn sort-package-json source-map-explorer
    sqlfluff standard standard-version standardrb swc terser testcafe towncrier tox ts-prune tsd tsdown ty typos uglifyjs vue vue-tsc vulture wait-on xo
    yapf`,
  'science and data': `bamtools bcftools bedtools blastn blastp bokeh bowtie2 bwa cdo cutadapt fastp fastqc featurecounts gatk gmt gmx gp gpsbabel grass
    hisat2 hmmsearch ipython iqtree jags jupytext kallisto kraken2 llama mafft makeblastdb mapshaper marimo matlab maxima minimap2 minizinc multiqc muscle
    nbconvert nbstripout obabel octave orca osmium osmosis panel papermill picard plink pspp qalc qgis_process r raxml raxml-ng root rscript sage
    salmon samtools scilab seqkit seqtk snakemake spades.py star stata streamlit tippecanoe trimal trimmomatic units vcftools voila z3`,
  'text and documents': `ack ag antiword asciidoctor aspell base32 base64 bat bc beancount biber cat clickhouse-local cloc cmp column comm cowsay csplit cut
    d2 dasel datamash dc delta difft djvutxt dot dvisvgm ed emacs envsubst expand fdp figlet fold fzf ghostscript gnuplot gron gs head hexyl hledger
    hunspell iconv jo join jq languagetool ledger litecli localc lowriter makeglossaries makeindex marked marp mawk mdb-export mermaid miller mlr mmdc mutool mycli
    nano neato nl nvim ocrmypdf od parquet-tools paste perltidy pgcli plantuml pr prince printenv pup pwgen pybabel q qpdf qsv recode remind rev reveal-md
    rg sd shuf sort sqlite-utils ssconvert strings tac tail tectonic tesseract tidy tldr tlmgr tokei tr tsort typst unexpand uniq unoconv unpaper unrtf usql
    uuidgen vale vi vim visidata wc weasyprint xan xq xsltproc xsv xxd yj yq`,
  'pictures, models, sound and film': `admesh afconvert aplay auto-editor autotrace blender cjxl compare composite convert cwebp darktable dcraw
    demucs djxl dwebp espeak espeak-ng exiv2 eyed3 ffplay ffprobe film flac fluidsynth fontforge fonttools freecad freecadcmd gallery-dl gimp gltf-transform
    handbrakecli heif-convert iconutil id3v2 identify inkscape jhead krita lame lilypond magick manim melt meshlabserver metaflac mogrify montage
    mscore musescore oggdec oggenc openscad optipng opusenc oxipng piper potrace povray prusa-slicer pyftsubset qrencode qt-faststart rembg rsvg-convert
    rubberband say sips slic3r sox soxi spleeter timidity ttx videotools vips whisper whisperx x264 x265 youtube-dl yt-dlp zbarimg`,
  PowerShell: `% ? ac clc copy cpi findstr fl foreach ft gal gc gci gcm gi gl gm group gu gv icacls ipcsv measure mi nal oh rni rvpa sal select sl where`,
};
const NAMES = new Set(Object.values(LOCAL).join(' ').split(/\s+/));
/** Called by the kind of file that they work with, or by the processor that they build for: "pdftotext". */
const WORKS_WITH =
  /^(?:avif|clang|csv|ebook|epub|exif|fc-|gdal|gif|h5|html|java[a-z]|jpe?g|json|latex|llvm|ls(?!y)|markdown|mkv|mp[34]|msg[a-z]|nc[a-z]{2}$|ocaml|ogr|openapi|pdf|php[a-z]|png|svg|tex|tiff?|wav|webp|wkhtml|xlsx?|xml|yaml)|^(?:aarch64|arm|avr|create|jupyter|sphinx|i686|riscv\w*|x86_64|xtensa)-/;
/** By what they make of something, or by what they do: "docx2txt", "shellcheck". */
const DOES =
  /^[a-z]+2(?:csv|dev|dos|html|ico|json|line|man|md|pdf|png|ps|svg|te?xt|unix|woff|xml|yaml)$|(?:.config|.format|check|checker|diff|doc|dump|dupes|(?<!md)find|fixer|fmt|gettext|grep|info|lint|linter|name|office|[gnt]roff|spec|stat|sum|test|tex|(?<!s)top|unit|xz|zip2?)$|^(?:z|bz|xz|lz|zstd)(?:cat|less|more)$/;
const CMDLETS =
  /^(?!.*(?:credential|publish|secret|send|token))(?:(?:compare|convert|convertfrom|convertto|find|foreach|get|group|join|measure|pop|read|receive|resolve|select|show|sort|split|tee|test|trace|wait|where|write)-[a-z]+|format-(?:custom|hex|list|table|wide)|[a-z]+-(?:alias|archive|clipboard|clixml|content|csv|date|\w*event|excel|expression|file|gridview|guid|host|item|job|location|member|module|null|object|process|psdebug|sleep|strictmode|string|timespan|type|variable))$/;
/** "gcc-12", "marp-cli" */
const shortened = (name: string) => name.replace(/-cli$|-?\d[\d.]*$/, '');
export const isHarmless = (name: string) => NAMES.has(name) || NAMES.has(shortened(name)) || WORKS_WITH.test(name) || DOES.test(name) || CMDLETS.test(name);

/** They build, run or manage a project, and may do anything but a few steps that most of them know by the same names. */
export const TOOLS =
  'act airflow alembic ant arduino-cli artisan astro bazel bazelisk bower buf bumpver bundle cabal cap celery changeset clj clojure cmake code colima composer ' +
  'conan configure console cpack ctest dart datasette dbt django-admin docusaurus dune electron electron-forge eleventy elm esbuild expo fastapi ' +
  'flask flit flutter gatsby gmake goreleaser gradio gradle gradlew grunt gulp hatch hg hugo invoke ionic jekyll jj jupyter just kind knex lake lein lerna ' +
  'liquibase luarocks make manage.py mdbook meson minikube mix mkdocs mvn mvnw nest next ng ninja nodemon npm-run-all nuget nuxi nuxt nx ollama opam ' +
  'parcel pdm pelican pio pipenv platformio pm2 pod poe pre-commit quarto rails rake react-native react-scripts rebar3 remix rollup run-p run-s rye sass sbt ' +
  'scons scrapy sequelize sequelize-cli setup.py sqlc sqlx stack storybook supabase svelte-kit svn swift symfony tensorboard tailwindcss task tauri trunk tsup turbo twine typeorm ' +
  'vagrant vite vitepress vsce vue-cli-service wasm-pack webpack xcodebuild yo zig zola';

/** They bring programs to this computer, and take them away. */
export const PACKAGES =
  'apk apt apt-cache apt-file apt-get asdf brew choco corepack cpanm dnf dpkg flatpak fnm n nix nix-build nix-shell nvm pacman pip-compile pip-sync port ' +
  'pyenv rbenv rpm rustup scoop virtualenv volta winget yum zypper';

/** Steps that only look, as most tools call them. */
const LOOKS =
  /^\/?(?:[\w-]+:)?(?:cat|check|current|describe|devices|diff|doctor|enum|explain|filter|format|fmt|get|graph|head|help|history|info|inspect|kustomize|lint|list|log(?:s|cat)?|ls|offline|outputs?|ping|plan|preview|ps|pull|query|render|search|show|stat|status|synth|tail|template|top|validate|verify|versions?|view|whoami)(?:-[\w-]+)?$/i;
/** Beside these, such a word is only a name. */
const ACTS =
  /(?:^|[-:])(?:add|annotate|apply|call|clear|copy|cordon|create|delete|deploy|destroy|drain|edit|exec|(?:un)?install|kill|post|publish|purge|push|put|remove|restart|rm|rollback|scale|send|set|share|start|stop|terminate|up|update|upgrade|upload)(?:$|-)/i;
const SECRETS = /secret|token|credential|passw|decrypt|raw|reveal|key=clear/i;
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
