/**
 * Programs that work with the files and processes of this computer, and at most read from the web. All others ask before they do
 * more than look: nobody could list everything that sends something or takes it away.
 */

import { names } from './rule';

/** Whatever they are told. */
const LOCAL = {
  shell: `: [ [[ alias bg break builtin caller cd chdir command continue deactivate declare dirs disown echo env eval exit explorer export false fg getopts
    hash help jobs let local logout mapfile open popd printf pushd pwd read readarray readonly return script set shift shopt sleep suspend times tmux trap
    true type typeset ulimit umask unalias unset wait xdg-open`,
  'files, archives and servers of this computer': `7z 7za 7zr aapt age air apksigner ar asar brotli cabextract cal chgrp chmod chown clear col compress cp
    createdb date detox df dig dir ditto dmesg du dust emulator exa expr eza fd file find free fuser gdb getconf getent getfacl getopt godot gunicorn hd
    host http-server hypercorn id initdb innoextract install ip journalctl kill-port last ldd less live-server ln locale ls lsattr lsb_release lsblk lscpu
    lsof lspci lsusb lz4 lzma man md mdls mkdir mkfifo mktemp mmv mongod more mount move mtr mv mysqld nginx nproc nslookup nvidia-smi lslocks lsmem lsns
    msgattrib msgconv msguniq nvtop par2 patch pbcopy perf pg_ctl pg_dumpall pg_isready pgbench pidof pigz ping plutil pmap postgres powertop ps pstree puma
    pv py-spy rar readlink realpath redis-server ren seq serve setfacl shred sidekiq split ss stty sw_vers sync system_profiler tasklist tee top touch tput
    tracepath traceroute tree truncate tty unar uncompress unlink unrar unzstd uptime users uvicorn vacuumdb ver view w whatis whereis which who whoami
    whois xattr xcopy yes zipalign zstd`,
  'compilers and languages': `antlr4 as autoconf automake autoreconf bindgen bison c++ c89 c99 cc cpp crystal csc ctags cython elixir elixirc emcc erl erlc
    escript flatc flex fpc g++ gcc gcov gfortran ghc ghci ghdl gofumpt goimports groovy guile irb iverilog jar jarsigner jdeps jlink jpackage jshell
    kicad kotlin kotlinc ld lean lemon llc luac luajit m4 mockgen mono mpy-cross msbuild nasm ngspice nim nm nuitka objcopy pkgconf protoc pygmentize
    pyinstaller qemu-system-x86_64 qmake racket raku ranlib readelf runghc runhaskell rustc sbcl scala scalac size solc strip swiftc swipl tcc thrift
    tsc upx v valac verilator vvp windres wine xcodegen yacc yasm yosys`,
  'tests and formatters': `autoflake autopep8 ava bandit behave biome black brakeman c8 ccache checkstyle conventional-changelog coverage cspell cucumber
    cypress degit del-cli detekt dialyzer dive dlv dprint eslint_d flake8 genhtml git-cliff gitleaks graphql-codegen husky interrogate isort jasmine jest
    jscodeshift jscpd karma kernprof knip kubeconform kubeval kustomize lcov lighthouse lint-staged madge memray microbundle mocha mypy ncc ncu nose2
    npm-check-updates nyc pa11y patch-package pest phan pint pipdeptree pipreqs playwright postcss prettier prove psalm puppeteer pydeps pydocstyle pyright
    pyupgrade radon rector remark rimraf robot rubocop ruff scc shadcn sort-package-json source-map-explorer sqlfluff standard standard-version standardrb
    swc terser testcafe towncrier ts-prune tsd tsdown ty typos uglifyjs vue vue-tsc vulture wait-on xo yapf`,
  'science and data': `bamtools bcftools bedtools blastn blastp bokeh bowtie2 bwa cdo cutadapt fastp fastqc featurecounts gatk gmt gmx gp gpsbabel grass
    hisat2 hmmsearch ipython iqtree jags jupytext kallisto kraken2 llama mafft makeblastdb mapshaper marimo matlab maxima minimap2 minizinc multiqc muscle
    nbconvert nbstripout obabel octave orca osmium osmosis panel papermill picard pspp qalc qgis_process r raxml raxml-ng root sage salmon
    samtools scilab seqkit seqtk snakemake spades.py star stata streamlit tippecanoe trimal trimmomatic units vcftools voila z3`,
  'text and documents': `ack ag antiword asciidoctor aspell awk base32 base64 bat bc beancount biber cat clickhouse-local cloc cmp column comm cowsay csplit
    cut d2 dasel datamash dc delta difft djvutxt dot dvisvgm ed emacs envsubst expand fdp figlet fold fzf gawk ghostscript gnuplot gron gs head hexyl
    hledger hunspell iconv jo join jq languagetool ledger localc lowriter makeglossaries makeindex marked marp mawk mdb-export mermaid miller mlr
    mmdc mutool nano neato nl nvim ocrmypdf od parquet-tools paste perltidy plantuml pr prince printenv pup pwgen pybabel q qpdf qsv recode
    remind rev reveal-md rg sd sed shuf sort sqlite-utils ssconvert strings tac tail tectonic tesseract tidy tldr tlmgr tokei tr tsort typst unexpand uniq
    unoconv unpaper unrtf uuidgen vale vi vim visidata wc weasyprint xan xq xsltproc xsv xxd yj yq`,
  'pictures, models, sound and film': `admesh afconvert aplay auto-editor autotrace blender cjxl compare composite convert cwebp darktable dcraw demucs djxl
    dwebp espeak espeak-ng exiv2 eyed3 ffplay ffprobe film flac fluidsynth fontforge fonttools freecad freecadcmd gallery-dl gimp gltf-transform
    handbrakecli heif-convert iconutil id3v2 identify inkscape jhead krita lame lilypond magick manim melt meshlabserver metaflac mogrify montage mscore
    musescore oggdec oggenc openscad optipng opusenc oxipng piper potrace povray prusa-slicer pyftsubset qrencode qt-faststart rembg rsvg-convert rubberband
    say sips slic3r sox soxi spleeter timidity ttx videotools vips whisper whisperx x264 x265 youtube-dl yt-dlp zbarimg`,
  PowerShell: `% ? ac clc copy cpi findstr fl foreach ft gal gc gci gcm gi gl gm group gu gv icacls ipcsv measure mi nal oh rni rvpa sal select sl where`,
};
/**
 * The keys of LOCAL are dropped here, so they are only headings: moving a program from one group
 * to another changes no answer. Joining with a blank keeps the last word of one group apart from
 * the first of the next, as "xdg-open" from "7z".
 */
const NAMES = names(Object.values(LOCAL).join(' '));
/** Called by the kind of file that they work with, or by the processor that they build for: "pdftotext", "avr-size". */
const STARTS =
  'aarch64- arm- avif avr- clang create- csv ebook epub exif fc- gdal gif h5 html i686- java jpeg jpg json jupyter- latex llvm markdown mkv ' +
  'mp3 mp4 msgcat msgfmt msginit msgmerge nccopy ncks ncra ncview ocaml ogr openapi pdf php png riscv sphinx- svg tex tif wav webp wkhtml x86_64- xls xml ' +
  'xtensa- yaml';
/** By what they do: "shellcheck", "git-diff". */
const ENDS =
  '-format atop btop check checker config diff doc dump dupes fixer fmt gettext grep htop info iotop lint linter name office groff nroff troff spec stat sum ' +
  'test tex unit xz zcat zip zip2 zless zmore zstdcat';
/** "docx2txt" */
const CONVERTS = /^[a-z]+2(?:csv|dev|dos|html|ico|json|line|man|md|pdf|png|ps|svg|te?xt|unix|woff|xml|yaml)$/;

/** Of PowerShell, whose programs are called by what they do and with what. */
const VERBS = names(
  'compare convert convertfrom convertto find foreach get group join measure pop read receive resolve select show sort split tee test trace wait where',
);
/**
 * One listed half is enough, so a thing in this list passes with verbs that VERBS lacks:
 * "import-module" is let through by "module", while "import-certificate" finds neither half. A
 * word added here therefore opens it to other verbs too, except for names that the pattern in
 * isHarmlessCmdlet turns away.
 */
const THINGS = names(
  'alias archive clipboard clixml content csv date error event excel expression file gridview guid host item job list location member module null object output ' +
    'process progress psdebug sleep strictmode string table timespan type variable verbose warning',
);
/**
 * Judges a name made of a verb and a thing around one hyphen. As the last test of isHarmless it
 * also sees programs from outside PowerShell that have a hyphen: "test-x" passes by its verb,
 * "trash-empty" fails because neither half is listed.
 */
const isHarmlessCmdlet = (name: string) => {
  // "get" leaves thing empty, and "a-b-c" puts "c" into more; the next line refuses both. The
  // defaults also keep verb and thing strings, so that they can be looked up.
  const [verb = '', thing = '', more] = name.split('-');
  // Without the check for an empty thing, a bare "get" would pass by its verb. The pattern
  // overrules both lists and looks at the whole name: "get-secret" has a listed verb and
  // "publish-module" a listed thing, yet neither passes.
  return thing !== '' && more === undefined && (VERBS.has(verb) || THINGS.has(thing)) && !/credential|publish|secret|send|token/.test(name);
};

/**
 * Judges by the name alone, without the arguments. False means only that the name is unknown, not
 * that the program does harm. The name has to come without its folder and in lower case:
 * "/usr/bin/sort" and "Get-Item" match nothing here, although "sort" and "get-item" do.
 */
export function isHarmless(program: string): boolean {
  // "gcc-12", "marp-cli"
  const name = program.replace(/-cli$|-?\d[\d.]*$/, '');
  // The full name is looked up as well as the shortened one, because shortening can spoil a listed
  // name: "base64" becomes "base", which no list has, while "lua5.4" is found only as "lua".
  // Beginnings and ends are compared with the full name. STARTS and ENDS need exactly one blank
  // between words and none at either edge: a stray one makes split(' ') yield an empty word, and
  // as every text starts and ends with an empty one, every program would count as harmless.
  return (
    NAMES.has(program) ||
    NAMES.has(name) ||
    STARTS.split(' ').some((start) => program.startsWith(start)) ||
    ENDS.split(' ').some((end) => program.endsWith(end)) ||
    CONVERTS.test(program) ||
    isHarmlessCmdlet(program)
  );
}
