/**
 * Programs that work with the files and processes of this computer, and at most read from the web. All others ask before they do
 * more than look: nobody could list everything that sends something or takes it away.
 */

/** Whatever they are told. */
const LOCAL = {
  shell: `: [ [[ alias bg bind break builtin caller cd chdir code command compgen complete continue deactivate declare dirs disown echo enable env eval
    exit expect explorer export false fc fg getopts hash help history jobs let local logout mapfile open popd printf pushd pwd read readarray readonly return
    script set shift shopt sleep suspend times tmux trap true type typeset ulimit umask unalias unset wait xdg-open`,
  'files and this computer': `age arp atop atq basename btop cal chgrp chmod chown clear cls col convmv cp date detox df dig dir dirname ditto dmesg du
    dust exa expr eza factor fastfetch fd fdfind fdupes file find findmnt flock free fuser gdb getconf getent getfacl getopt groups hd host hostname htop id
    install iotop ip jdupes journalctl jps jstack kill-port last ldd less ln locale locate logname ls lsattr lsb_release lsblk lscpu lshw lsmod lsof lspci
    lsusb man md mdfind mdls mkdir mkfifo mktemp mmv more mount move mtr mv neofetch nproc nslookup nvidia-smi nvtop patch pbcopy perf pidof ping plutil pmap
    ps pstree pv py-spy rdfind readlink realpath ren rename sar sensors seq setfacl shred split ss stty sw_vers sync sysctl system_profiler tasklist tee top
    touch tput tracepath traceroute tree truncate tty uname unlink uptime users vdir ver view w whatis whereis which who whoami whois xattr xcopy yes`,
  text: `ack ag aspell awk base32 base64 bat bc beancount calcurse cat choose clickhouse-local cloc cmp column comm cowsay csplit cut dasel datamash dc
    delta difft ed emacs envsubst expand fava figlet fold fx fzf gawk gitk gron head hexyl hledger hunspell iconv jless jo join jq khal lazygit ledger
    litecli look mawk mdb-export miller mlr msgmerge mycli nano nl nvim od parquet-tools paste perltidy pgcli pr pup pwgen pybabel q qsv recode remind rev rg
    sd sed shuf sort sqlite-utils strings tac tail tig timew tldr tokei tr tsort unexpand uniq usql uuidgen vale vd vi vidir vim visidata wc xan xidel xq
    xsltproc xsv xxd yj yq`,
  archives: `7z 7za 7zr ar asar brotli bunzip2 bzip2 cabextract compress gunzip gzip innoextract lsar lz4 lzip lzma par2 pigz rar tar unar uncompress unrar
    unxz unzstd xz zip zstd`,
  'compilers and languages': `agda antlr4 arduino as asciinema autoconf automake autoreconf avrdude bindgen bison c++ c89 c99 cc clang clang++ clang-tidy
    clj clojure cobc coqc cpp crystal csc ctags cython dmd elixir elixirc emcc erl erlc escript esphome esptool esptool.py fbc flatc flex fpc g++ gcc gcov
    gfortran ghc ghci ghdl gofumpt goimports gperf gprolog groovy gtkwave guile iex iverilog janet jar jarsigner javac javadoc javap jdeps jlink jpackage
    jshell julia keytool kicad kotlin kotlinc lake ld ldc2 lean lemon llc lrelease luac luajit lupdate m4 mcs moc mockgen mono mpy-cross msbuild nasm
    nextpnr-ice40 ngspice nim nm nroff nuitka objcopy ocaml ocamlc ocamlfind ocamlopt odin openocd perldoc picotool pkgconf protoc purs pygmentize
    pyinstaller qemu-system-x86_64 qmake racket raku ranlib rcc readelf revive runghc runhaskell rustc sbcl scala scalac sigrok size solc st-flash stringer
    strip swiftc swipl tcc templ thrift tinygo troff ts-node tsc uic upx v valac verilator vvp windres wine xcodegen yacc yasm yosys`,
  'tests and formatters': `ab api-extractor attw autocannon autoflake autopep8 ava backstop bandit behave biome black brakeman buf bumpver c8 ccache
    checkstyle conventional-changelog cookiecutter copier coverage cpx credo cspell cucumber cypress degit del-cli deptrac detekt dialyzer dive dlv dprint
    eslint_d flake8 genhtml git-cliff gitleaks gource graphql-codegen hey husky hygen interrogate ipdb isort jasmine jest jscodeshift jscpd jsdoc k6 karma
    kernprof knip kubeconform kubeval kustomize lcov lighthouse lint-staged locust madge mdl memray microbundle mocha msgcat msginit mypy ncc ncu newman
    nose2 nox npm-check-updates nyc openapi-generator openapi-typescript pa11y patch-package pest phan phpcbf phpcs phpmd phpstan pint pipdeptree pipreqs pkg
    playwright plop postcss prettier prove psalm ptw pudb puppeteer pydeps pydocstyle pyreverse pyright pyupgrade radon rector remark rimraf robot rubocop
    ruff scalene scc shadcn sirv snakeviz sort-package-json source-map-explorer sqlc sqlfluff standard standard-version standardrb steep stryker sv swc
    syncpack tap terser testcafe towncrier tox ts-prune tsc-alias tsd tsdown ty typedoc typos uglifyjs unbuild unimported viztracer vue vue-tsc vulture
    wait-on wdio web-ext workbox wrk xo yapf`,
  documents: `abiword antiword asciidoctor biber bibtex briss catdoc chktex d2 ddjvu detex djvutxt dot dvisvgm ebook-convert ebook-meta enscript evince fdp
    ghostscript gnumeric gnuplot groff gs languagetool libreoffice localc lowriter luatex lynx makeglossaries makeindex marp mermaid mmdc mutool neato
    ocrmypdf pandoc paps plantuml prince qpdf quicktype reveal-md slidev soffice ssconvert tectonic tesseract tidy tlmgr typst unoconv unpaper unrtf vpype
    w3m weasyprint wkhtmltoimage wkhtmltopdf xpdf zathura`,
  'pictures and models': `admesh animate aseprite assimp autotrace blender cavif cjxl colmap composite convert cwebp darktable dcraw djxl dwebp enblend
    exiv2 fc-cache fc-list fc-match fontforge fonttools freecad freecadcmd gerbv gimp gltf-transform gmic heif-convert hugin_executor iconutil icotool
    identify import inkscape jhead krita magick meshlab meshlabserver mogrify montage nona openscad optipng oxipng potrace povray prusa-slicer pyftsubset
    qrencode rawtherapee rembg rsvg-convert scour screencapture scribus scrot sips slic3r ttx vips vtracer zbarimg zint`,
  'sound and film': `abcde afconvert alass aplay arecord aubio audacity auto-editor beet csound demucs dvdauthor espeak espeak-ng eyed3 ffplay ffprobe
    ffsubsync film flac fluidsynth gallery-dl gst-launch-1.0 handbrakecli id3v2 lame lilypond manim melt metaflac mscore musescore normalize oggdec oggenc
    opusenc piper qt-faststart rubberband say shntool sox soxi spleeter subliminal timidity videotools vspipe vt whisper whisperx x264 x265 youtube-dl yt-dlp`,
  'science and data': `bamtools bcftools beast bedtools blastn blastp bokeh bowtie2 bwa cdo cutadapt fastp fastqc featurecounts flye gap gatk gmt gmx gp
    gpsbabel grass hisat2 hmmsearch ipython iqtree iqtree2 jags jupytext kallisto kedro kraken2 llama lmp luigi mafft makeblastdb maple mapshaper marimo
    mathematica matlab maxima minimap2 minizinc multiqc muscle nbconvert nbstripout ncl ncview nextflow obabel octave orca osmium osmosis panel papermill
    pdal phyml picard plink prefetch psi4 pspp qalc qgis_process r raxml raxml-ng root rscript saga_cmd sage salmon samtools scilab seqkit seqtk snakemake
    spades.py sra-toolkit star stata stellarium streamlit tensorboard tippecanoe trimal trimmomatic trinity units vcftools voila wgrib2 wolframscript z3`,
  'servers of this computer, phones': `aapt adb air apksigner avdmanager bundletool celery createdb createuser emulator godot gunicorn http-server
    hypercorn initdb live-server love mkcert mongod mysqld nginx pg_ctl pg_dumpall pg_isready pgbench pm2 postgres puma rackup redis-server reindexdb serve
    sidekiq sqlitebrowser ssh-keygen uvicorn vacuumdb zipalign`,
  packages: `apk apt apt-cache apt-file apt-get asdf brew choco corepack cpanm dnf dpkg flatpak fnm n nix nix-build nix-shell nvm pacman pip-compile
    pip-sync port pyenv rbenv rpm rustup scoop virtualenv volta winget yum zypper`,
  PowerShell: `% ? ac clc copy cpi epcsv findstr fl foreach ft gal gc gci gcm gi gl gm group gu gv icacls ipcsv measure mi nal oh rni rvpa sal select sl
    vol where`,
};
const NAMES = new Set(Object.values(LOCAL).join(' ').split(/\s+/));
/** Called by the kind of file that they work with, by what they turn into what, by the processor that they build for, or by what they do. */
const KINDS =
  /^(?:avif|csv|epub|exif|gdal|gif|h5|html|jpe?g|json|latex|llvm|markdown|mkv|mp[34]|nc[a-z]{2}$|ogr|pdf|png|svg|tex|tiff?|wav|webp|xlsx?|xml|yaml)|^(?:aarch64|arm|avr|create|jupyter|sphinx|i686|riscv\w*|x86_64|xtensa)-|^[a-z]+2[a-z]+$|(?:.config|.format|check|checker|diff|dump|fixer|fmt|gettext|grep|info|latex|lint|linter|spec|stat|sum|test|unit)$|^(?:z|bz|xz|lz|zstd)(?:cat|less|more)$/;
const CMDLETS =
  /^(?:compare|convert|convertfrom|convertto|export|find|foreach|get|group|import|join|measure|out|pop|push|read|receive|resolve|select|show|sort|split|tee|test|trace|wait|where|write)-[a-z]+$|^format-(?:custom|hex|list|table|wide)$|^[a-z]+-(?:alias|archive|clipboard|content|date|\w*event|expression|guid|host|item|job|location|member|module|object|process|psdebug|sleep|strictmode|temporaryfile|timespan|type|variable)$/;
/** "gcc-12", "marp-cli" */
const shortened = (name: string) => name.replace(/-cli$|-?\d[\d.]*$/, '');
export const isHarmless = (name: string) => NAMES.has(name) || NAMES.has(shortened(name)) || KINDS.test(name) || CMDLETS.test(name);

/** They build, run or manage a project, and may do anything but a few steps that most of them know by the same names. */
export const TOOLS =
  'act airflow alembic ant artisan astro bazel bazelisk bower buck2 bundle cabal cap capacitor cargo carthage changeset cmake colima composer conan configure ' +
  'console cpack ctest dart datasette dbmate dbt django-admin docusaurus drush dub dune dvc electron electron-builder electron-forge eleventy elm esbuild ' +
  'expo fastapi flask flit flutter gatsby gem gleam gmake goose goreleaser gradio gradle gradlew grunt gulp hatch hexo hg hugo invoke ionic jbang jekyll jj ' +
  'jupyter just kind knex lein lerna liquibase luarocks mage make manage.py mdbook meson migrate mill minikube mix mkdocs mvn mvnw nest next ng ninja nodemon ' +
  'npm-run-all nuget nuxi nuxt nx ollama opam parcel pdm pelican pio pipenv platformio pod poe pre-commit quarto rails rake react-native react-scripts rebar3 ' +
  'remix rollup run-p run-s rush rye sam sass sbt scons scrapy sequelize sequelize-cli snapcraft spago sqlx stack storybook supabase svelte-kit svn swift ' +
  'symfony tailwindcss task tauri trunk tsup tuist turbo twine typeorm vagrant vite vitepress vsce vue-cli-service wasm-pack webpack xcodebuild yo zig zola';

/** Steps that only look, as most tools call them. */
const LOOKS =
  /^(?:dev|emulators:\w+|init|listen)$|^\/?(?:[\w-]+:)?(?:cat|check|current|describe|diff|doctor|enum|explain|filter|format|fmt|get|graph|head|help|history|info|inspect|kustomize|lint|list|logs?|ls|offline|outputs?|ping|plan|preview|ps|pull|query|render|scan|search|show|stat|status|synth|tail|template|top|validate|verify|versions?|view|whoami)(?:-[\w-]+)?$/i;
/** After these, such a word is only a name. */
const ACTS =
  /(?:^|[-:])(?:add|apply|call|copy|create|delete|deploy|destroy|edit|exec|kill|publish|purge|push|put|remove|rm|send|set|start|stop|terminate|up|update|upload)$/i;
const SECRETS = /secret|token|credential|passw|decrypt|reveal/i;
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
    (at >= 0 && !steps.slice(0, at).some((word) => ACTS.test(word)) && !SECRETS.test(text)) ||
    /^-[hlvV]$|^version$|(?:^| )--(?:help|syntax-check|version)$/.test(text) ||
    FETCHES.test(text)
  );
}
