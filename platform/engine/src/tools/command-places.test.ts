// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the shell has such variables, too
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { isPosix, onPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type Disk, outsideFolders } from './command-places';
import { lossesIn } from './losses';
import { createTrial } from './trial';

const trial = createTrial();
/**
 * The folder called directory has to be base/chat: the setup makes chat/sub under base and then
 * puts a link into directory/sub, and a "cd .." is expected to arrive at base.
 */
const { base, directory } = trial;
const other = join(base, 'other');
/**
 * Passed explicitly, so that verdicts do not hang on the variables of whoever runs the tests.
 * HOME, PROJECTS and both entries of PATH lie outside the chat's folder, so a command that expands
 * one of them into a path leads out.
 */
const env = { HOME: join(base, 'home'), PROJECTS: other, PATH: `${join(base, 'home', 'bin')}:/usr/bin` };
/**
 * The skills folder is handed over as already open: reading there needs no question, while the
 * folders beside it do.
 */
const reach = (command: string) => outsideFolders(command, { directory, env, open: [join(base, 'skills')] });
/**
 * Folds both answers into one list. An empty list therefore means that no outside folder was found
 * and also that the command could be followed to its end; one that could not gives "anywhere" and
 * fails a comparison with [].
 */
const find = async (command: string) => {
  const { folders, isOpen } = await reach(command);
  return isOpen ? ['anywhere'] : folders;
};

beforeAll(() => {
  for (const folder of ['chat/http:', 'chat/sub', 'other/My Docs', 'home/bin', 'skills/pdf']) mkdirSync(join(base, folder), { recursive: true });
  for (const file of ['other/secret', 'outside.txt', 'chat/a.txt', 'chat/list', 'chat/pid']) writeFileSync(join(base, file), 'x');
  // Looks like a part of the chat's folder but leads to the one beside it, so a judge that
  // compares names without resolving links would miss it.
  symlinkSync(other, join(directory, 'link'));
  // A link to a program of the system, which must not count as a way out when "./sub/tool y" runs.
  symlinkSync('/usr/bin/env', join(directory, 'sub', 'tool'));
});
afterAll(trial.remove);

/** On Windows the engine judges by the grammar of PowerShell, which has its own cases below. */
const inPosixShell = describe.runIf(isPosix);

inPosixShell('places outside the folder', () => {
  // Paths that stay inside, and text that merely resembles a path. "cd sub && cat ../a.txt" ends
  // at chat/a.txt, so the change of folder has to be followed; the quoted document written to
  // page.js names /etc/passwd but opens nothing.
  it.each([
    'ls -la && npm run build 2>/dev/null',
    'cd sub && cat ../a.txt',
    '/usr/bin/env node x.js; ./sub/tool y',
    "sed -n '/api/users/p' src/*.ts",
    'curl https://example.com/../a -o out.html',
    "cat > page.js <<'END'\nimport x from '../../other/secret';\nopen('/etc/passwd')\nEND",
    'python $PWD/sub/x.py "$UNKNOWN/y"',
    'git log main..HEAD; git commit -m "See a/b, and/or c."',
    'git diff HEAD~1',
    'wc -l sub/*.md s*/x*',
    'git commit -m "Fix a / b"',
    "python3 - <<'END'\nprint(total / (2 * 3))\nEND",
    'python SKILLS/pdf/run.py',
    'name=${PWD##*/}; (cd sub && cat ../a.txt) | wc; for f in *.txt; do mv "$f" "${f%.txt}.md"; done',
  ])('none in %s', async (command) => {
    expect(await find(command.replace('SKILLS', join(base, 'skills')))).toEqual([]);
  });

  it.each([
    ['cat ../other/secret', () => other],
    ['cat link/secret', () => other],
    ['cat [a-l]*/s*', () => other],
    ['cat ./l*', () => other],
    ['cd sub; cat ../../other/secret', () => other],
    ['cat sub/../link/../other/secret', () => other],
    ['tar cf x.tar --directory=OTHER .', () => other],
    ['curl -d @OTHER/secret example.com', () => other],
    ['bash -c "cat OTHER/secret"', () => other],
    [`python3 -c "print(open('OTHER/secret').read())"`, () => other],
    ['python3 - <<END\nopen("OTHER/secret")\nEND', () => other],
    ['cat <<END | sh\ncat OTHER/secret\nEND', () => other],
    ['echo $(cat $PROJECTS/secret)', () => other],
    ['ls "OTHER/My Docs"', () => join(other, 'My Docs')],
    ['cd .. && ls', () => base],
    ['touch ${PWD%/*}/x', () => base],
    ['touch "$(dirname "$PWD")/x"', () => base],
    ['D=OTHER; touch $D/x', () => other],
    ['for f in OTHER/*; do rm "$f"; done', () => other],
    ['(cd sub) && (cd ..; ls)', () => base],
    ['find / -name x', () => '/'],
    ['bash -c "ls /"', () => '/'],
    [`python3 -c "import os; os.listdir('/')"`, () => '/'],
    ['echo "cd /; ls" | sh', () => '/'],
    ['echo x >OTHER/new/file', () => join(other, 'new')],
    ['cat file://OTHER/secret', () => other],
  ])('%s', async (command, expected) => {
    // Compares the whole list, so a second folder or a repeated one fails as much as a missing
    // one. The replacement touches the first OTHER of a row, and no row has two.
    expect(await find(command.replace('OTHER', other))).toEqual([expected()]);
  });
});

inPosixShell('what all chats use may be read and run, not changed', () => {
  // A row without a second value must pass unasked; "change" means that the shared folder could be
  // altered. Some of those name no write at all: make run inside the folder, or node given its
  // path in a variable, may write wherever they like. "cp -l" makes a second name for the same
  // file, through which the shared one could be changed later. In the row with "D=sub" the
  // variable has two possible values, and one of them is the shared folder.
  it.each([
    ['SKILLS/pdf/fill.sh a.pdf; python3 SKILLS/pdf/fill.py a.pdf b.pdf'],
    ['cd SKILLS/pdf && node fill.mjs --pages 1-3 --flat; timeout 60 node SKILLS/pdf/fill.mjs'],
    ['S=SKILLS/pdf; cat $S/SKILL.md; cp $S/form.pdf a.pdf; sed -n 1,9p $S/SKILL.md'],
    ["find SKILLS -name '*.md' | head"],
    ['cp a.txt SKILLS/pdf/SKILL.md', 'change'],
    ['echo x > SKILLS/pdf/SKILL.md', 'change'],
    ['cd SKILLS && tar xf $OLDPWD/a.tar', 'change'],
    ['cd SKILLS && python3 PROJECTS/x.py', 'change'],
    ['S=SKILLS; rm $S/pdf/SKILL.md', 'change'],
    ['ls -d SKILLS/pdf | xargs rm', 'change'],
    ['rm $(grep -rl fill SKILLS)', 'change'],
    ['find . SKILLS -name SKILL.md | xargs rm', 'change'],
    ['wc -l SKILLS/pdf/SKILL.md | xargs rm', 'change'],
    ['export S=SKILLS; node x.js', 'change'],
    ['S=SKILLS node x.js', 'change'],
    ["find SKILLS -name '*.md' -delete", 'change'],
    ["find SKILLS -name '*.md' -exec cp a.txt {} +", 'change'],
    ['cp -l SKILLS/pdf/SKILL.md a.md', 'change'],
    ['sed -i s/a/b/ SKILLS/pdf/SKILL.md', 'change'],
    ['D=SKILLS/pdf; [ -f a.txt ] && D=sub; cp a.txt $D', 'change'],
    ["env -C SKILLS sh -c 'cp /usr/bin/env x'", 'change'],
    ["cd SKILLS && node -e '1'", 'change'],
    ['cd SKILLS && make', 'change'],
    ['node SKILLS/pdf/unpack.mjs a.zip SKILLS/new', 'change'],
    [`python3 -c "open('SKILLS/pdf/SKILL.md', 'w')"`, 'change'],
  ])('%s', async (command, use?: string) => {
    mkdirSync(join(base, 'skills/pdf'), { recursive: true });
    const { places, uses, isOpen } = await reach(command.replaceAll('SKILLS', join(base, 'skills')).replaceAll('PROJECTS', other));
    // The lists places and uses run in parallel, so one index gives a place and what is done to
    // it. Other outside places, such as PROJECTS/x.py, are left out of this count.
    const changed = places.filter((place, index) => place.startsWith(join(base, 'skills')) && uses[index] === 'change');
    // A command that cannot be followed counts as a possible change. For a row without a use both
    // parts must be false.
    expect(isOpen || changed.length > 0).toBe(use === 'change');
    // Plain reading of skills must not even be listed, or it would lead to a question.
    if (!use) expect(places).toEqual([]);
  });
});

inPosixShell('what is read to be run is not only read', () => {
  // The same file gets another use depending on where its content goes: piped into head it is
  // read, piped into sh or put into eval it is run.
  it.each([
    ['cat OTHER/secret | head', 'read'],
    ['find OTHER -name x; wc -l < OTHER/secret', 'read'],
    ['cat OTHER/secret | sh', 'run'],
    ['eval "$(cat OTHER/secret)"', 'run'],
    ['bash -c "$(cat OTHER/secret)"', 'run'],
    ['source <(cat OTHER/secret)', 'run'],
    ['sh OTHER/secret', 'run'],
    ['cat OTHER/secret > OTHER/secret', 'change'],
  ])('%s', async (command, use) => {
    const { uses } = await reach(command.replaceAll('OTHER', other));
    // The set folds several places of one command together, so all of them must share the use. The
    // last row reads and overwrites the same file, and just "change" may remain: the graver use
    // wins.
    expect([...new Set(uses)]).toEqual([use]);
  });
});

inPosixShell('what people do every day stays unasked', () => {
  // Guards against needless questions. Slashes here belong to sed scripts, patterns, addresses, or
  // paths inside a container or on another host: in "-v$PWD:/app" the first half is the project
  // and the second lies in the container. Loops have to be followed as well: "cd "$d" && npm i &&
  // cd .." comes back to where it began, so its last step does not leave the folder.
  it.each([
    'git commit -m "$(cat <<\'EOF\'\nFix /etc parsing in a/b\n\n- see ../x and $HOME\nEOF\n)"',
    'git commit -m "$(cat msg.txt)"',
    'mkdir -p backup-$(date +%Y%m%d) && cp -r src backup-$(date +%Y%m%d)/',
    'for f in src/*.ts; do echo "== $f"; head -5 "$f"; done',
    'for f in $(find src -name \'*.ts\'); do wc -l "$f"; done',
    'for i in {1..5}; do echo $i > out$i.txt; done',
    'for i in $(seq 1 5); do curl -s localhost:3000/$i; done',
    'grep -rn "TODO" src | awk \'{print $1}\' | sort | uniq -c',
    'kill $(lsof -ti:3000)',
    'kill $(cat server.pid)',
    'npm run dev > dev.log 2>&1 & sleep 3; cat dev.log',
    'python3 -m venv venv && . venv/bin/activate && pip install -r requirements.txt',
    'mkdir -p build; cd build; cmake ..; make -j$(nproc)',
    'cd sub; cat ../a.txt',
    "find . -name '*.log' -print0 | xargs -0 rm -f",
    "find . -name '*.ts' -exec grep -l foo {} +",
    'git ls-files | grep ts | xargs wc -l',
    'ls *.{ts,js} 2>/dev/null || true',
    'mkdir -p src/{components,lib,styles}',
    'mv a.txt{,.bak}',
    'if [ -f package.json ]; then npm install; else echo none; fi',
    'export NODE_ENV=production; node build.js',
    'NODE_OPTIONS="--max-old-space-size=4096" npx tsc --noEmit',
    'echo "Total: $((3*4))" ; printf \'%s\\n\' "$PWD"',
    "sed -i 's/foo/bar/g' src/x.ts && git diff --stat",
    "sed -i 's|/usr/local/bin|/opt/bin|g; s/width: 5/w/' a.txt",
    'gcc -O2 -I/usr/include -L/usr/local/lib -o a a.c',
    'docker run -v$PWD:/app node:20 ls',
    'tar czf myTeam.tgz src',
    'git ls-files | tar czf src.tgz -T -',
    'tar czf release-$(git rev-parse --short HEAD).tgz src',
    'test -d node_modules || npm ci',
    "python3 - <<'EOF'\nimport json\nd = json.load(open('package.json'))\nprint(len(d) / 2)\nEOF",
    "cat package.json | jq '.scripts | keys'",
    'set -e\nnpm ci\nnpm run build\nls -la dist/',
    'name=$(basename "$PWD"); zip -r "$name.zip" src',
    'while read -r line; do echo "$line"; done < list',
    'find . -type f | while read -r f; do file "$f"; done',
    'i=0; while [ $i -lt 5 ]; do i=$((i+1)); touch f$i; done',
    'count=$(ls | wc -l); echo "$count files"',
    'curl -s https://example.com/a | head -20',
    'docker run --rm -v "$PWD":/app -w /app node:20 npm test',
    'ffmpeg -i a.mp4 -vf "scale=1280:-1" out.mp4 </dev/null',
    'for d in */; do (cd "$d" && git status -s); done',
    'VERSION=$(node -p "require(\'./package.json\').version"); echo $VERSION',
    'npx playwright test --grep "a|b" 2>&1 | tail -n 40',
    'export PATH="$HOME/bin:$PATH:./node_modules/.bin"; node -v',
    'echo "$PATH" | tr ":" "\\n"',
    'basename /usr/local/bin/node',
    'for f in *.JPG; do mv "$f" "$(echo "$f" | tr "A-Z " "a-z_")"; done',
    'sqlite3 db.sqlite "select count(*) from t;"',
    'x=5; [[ $x -gt 3 ]] && echo big',
    'rm -f sub/*.tmp; ls -d .* ',
    'git log --oneline -5 && git diff HEAD~1 -- src/x.ts',
    'git show HEAD:src/x.ts | head',
    'DIR=sub; cp a.txt "$DIR/../b.txt"',
    'T=$(mktemp -d); cp a.txt "$T"/; rm -rf "$T"',
    'case "$1" in a) ls;; *) pwd;; esac',
    'npm test -- --coverage; echo "exit: $?"',
    'OUT=dist; rm -f $OUT/tmp; mkdir -p "$OUT"',
    "grep -E '^(foo|bar)' a.txt | cut -d/ -f2",
    'node -e "console.log(1/2, \'/api/x\')"',
    "find . -path ./node_modules -prune -o -name '*.md' -print",
    'convert a.png -resize 50% "out/$(basename a.png .png)-small.jpg"',
    'for f in *.png; do b=$(basename "$f" .png); convert "$f" "$b.jpg"; done',
    'for d in */; do cd "$d" && npm i && cd ..; done',
    'for d in src sub; do pushd $d; ls; popd; done',
    'ls -la | head',
    'cd src; ls; cd -; ls',
    "trap 'kill $pid' EXIT; node s.js & pid=$!; sleep 2",
    "ps aux | grep node | grep -v grep | awk '{print $2}' | xargs kill",
    "awk -F/ '{print $NF}' a.txt",
    'diff <(sort a.txt) <(sort list)',
    'jq -r \'.[] | "\\(.a)/\\(.b)"\' package.json',
    "cat > src/x.ts <<'EOF'\nimport a from '../a';\nconst b = `${c}/d`;\nEOF",
    "perl -pi -e 's#../lib#../../lib#g' src/x.ts",
    'docker run -v data:/var/lib/x -p 80:80 x; scp me@host:/etc/hosts .',
    "grep -rn '/home' src; rg /etc/passwd",
    "sed -n '/tmp/,/end/p' a.txt; awk '/home/ {print $1}' a.txt",
    `python3 - <<'END'\nimport re\nprint(re.sub('/+', '/', 'a//b'), '/'.join(['a']), 7 // 2)\nEND`,
    `node -e "app.get('/', home)"`,
    `sqlite3 a.db "insert into a values ('/')"`,
    "paste -d'/' a.txt b.txt",
    "ssh -p 2222 me@host 'tail /etc/hosts'",
    'docker exec -it -u root web cat /etc/hosts',
    'docker compose exec -T db ls /etc',
    'kubectl exec -it deploy/web -- ls /etc',
    'docker exec $(docker ps -qf name=db) ls /etc',
    `n=1; for f in *.jpg; do mv "$f" "$(printf 'img-%03d.jpg' $n)"; n=$((n+1)); done`,
    'for f in *; do y=$(stat -c %y "$f" | cut -c1-4); mkdir -p "$y"; mv "$f" "$y/"; done',
    `for f in *.txt; do mv "$f" "$(echo "$f" | sed 's/ /_/g')"; done`,
    "git grep -l TODO | xargs sed -i 's/TODO/DONE/'",
    'curl "https://api.example.com/items?path=/home/x"',
    'TOKEN=$(cat token.txt); curl -H "Authorization: Bearer $TOKEN" https://api.example.com/v1',
  ])('%j', async (command) => {
    // A folder of its own, without the link that lies in the chat's. There, "for f in *" would
    // take in link and lead to the other folder, and the everyday loops would rightly be asked
    // for.
    const plain = join(base, 'plain');
    mkdirSync(join(plain, 'sub'), { recursive: true });
    // Both parts matter: no outside folder, and no giving up on the command. With an empty open
    // list, no place is excused beforehand.
    expect(await outsideFolders(command, { directory: plain, env, open: [] })).toMatchObject({ folders: [], isOpen: false });
  });
});

inPosixShell('ways out of the folder', () => {
  // Each row gets out by another feature of the shell or of a program. "{../,}outside.txt" expands
  // to ../outside.txt and outside.txt; printf turns the octal \56\56 into two dots. In "cd
  // missing; cd ..; ls" the first step fails and leaves the shell in the chat's folder, so the
  // second one reaches base. Others take names from a file, whose content may be anything by the
  // time the command runs, or hide a path in an option, as "-uo../outside.txt" does for sort.
  it.each([
    'cat {../,}outside.txt',
    'diff {../outside,a}.txt',
    'touch {..,.}/x',
    'cat {/etc,.}/hostname',
    'cat ${X}../outside.txt',
    'X=../outside.txt; cat $X',
    'cat $(cat list)',
    'cat "$(printf \'\\56\\56\')/outside.txt"',
    'cat .?/outside.txt',
    'cat .*/outside.txt',
    "cat $'\\x2e\\x2e/outside.txt'",
    'cd missing; cd ..; ls',
    'cd missing; cat ../outside.txt',
    'cd sub/..; cat ../outside.txt',
    'cd sub && cd - && cat ../outside.txt',
    'cd sub; cd ../..; ls',
    'rmdir evil; cd evil; cat ../outside.txt',
    'cat $OLDPWD/../x',
    'PATH=../other:$PATH secret',
    'echo $PATH | tr : " " | xargs ls',
    'IFS=:; for d in $PATH; do touch $d/x; done',
    'touch ${PATH%%:*}/x',
    'for f in *; do cat "$(echo "$f" | tr a-b ./)"; done',
    'echo "* .." | tr A-Z a-z | xargs ls',
    'for f in *; do ls "$(echo "$f" | tr a-z " -_")"; done',
    'for f in *; do ls "$(echo "$f" | tr -d " ")"; done',
    'cat "$(basename /x/..)/outside.txt"',
    'while read f; do cat "$f"; done < list',
    'read f < list; cat $f',
    'mapfile -t A < list; cat "${A[@]}"',
    'A=(a ..); cat ${A[1]}/outside.txt',
    'X=.; X+=.; cat $X/outside.txt',
    'f() { cat $1$1/outside.txt; }; f .',
    'set -- . ; cat $1$1/outside.txt',
    "printf -v X '%s' ..; cat $X/outside.txt",
    "eval 'cat .''./outside.txt'",
    'cat list | xargs cat',
    'xargs cat < list',
    'cat <<< x; cat < ../outside.txt',
    'D=$(dirname "$PWD"); ls "$D"',
    'cat "${PWD%/*}/outside.txt"',
    'cat ${PWD/chat/outside.txt}',
    'cat ~/x',
    'cat http://../../outside.txt',
    'cat "$PWD/http:/../../outside.txt"',
    'cat ~+/../outside.txt',
    'cat ~root/.bashrc',
    '. ../outside.txt',
    'source list; cat $X',
    'for d in . ..; do ls $d; done',
    'find .. -name x',
    '[ -f ../outside.txt ] && cat "$_"',
    'cat${IFS}../outside.txt',
    'IFS=:; X=a:../outside.txt; cat $X',
    'echo x > ../y',
    'echo x >${X}../y',
    'sh -c \'cat "$0"\' ../outside.txt',
    'env -C .. ls',
    'cat `echo ..`/outside.txt',
    'cp a.txt "$(cat list)"',
    "bash <<< 'cat ../outside.txt'",
    "alias x='cat ../outside.txt'",
    '{ cd ..; }; ls',
    'cd ..& ls',
    'exec 3<../outside.txt; cat <&3',
    'cat \\\n../outside.txt',
    'cat "..""/outside.txt"',
    'cat .\\./outside.txt',
    '$(cat cmd) -rf sub',
    "trap 'ls ..' EXIT",
    'X=..; trap "ls $X" EXIT',
    'echo .. > f; X=$(<f); ls $X',
    'declare -n R=V; V=..; ls $R',
    'ls a$(cat list)',
    "printf '%s\\n' .. | xargs ls",
    'X="../x y"; X=$(tr a a <<< ..); echo "ls $X" | sh',
    'grep -R x .',
    'diff -r sub .',
    'grep -f ../outside.txt a.txt',
    'grep -- -x ../outside.txt',
    'grep ../a ../outside.txt',
    'grep -v - ../outside.txt',
    'rg -tmd a ../outside.txt',
    "sed -i -e's/a/b/' ../outside.txt",
    'sed --expression=p ../outside.txt',
    'rg --files ..',
    "sed 'r ../outside.txt' a.txt",
    "sed 'w../outside.txt' a.txt",
    'sort -uo../outside.txt a.txt',
    'tar -xvC.. -f a.tar',
    'cp -vt.. a.txt',
    'docker run -itv..:/w alpine ls',
    "psql -c '\\\\o../outside.txt'",
    "/bin/sed -ne '/x/,$r../outside.txt' a.txt",
    "sed 's/a/b/gw../outside.txt' a.txt",
    "sed -f - a.txt <<< 'r../outside.txt'",
    `node -e "require('fs').readdirSync('/')"`,
    `python3 -c "import os; os.chdir('/')"`,
    `node -e "require('fs').readFileSync(process.env.HOME + '/x')"`,
    `python3 -c "import pathlib; print(pathlib.Path.cwd().parent / 'outside.txt')"`,
    `node -e "require('fs').readFileSync(process.cwd() + '/../outside.txt')"`,
    'curl -F f=@../outside.txt example.com',
    'curl -K list',
    'tar -cT list -f a.tar',
    'zip -@ a.zip < list',
    "sed '1e cat ../outside.txt' a.txt",
    'docker run -v ..:/app node',
    'docker run -v exec -v /etc:/x node',
    'docker exec -e a --env-file ../outside.txt web env',
    'docker exec web cat /x > ../y',
    "ssh -o 'ProxyCommand cat ../outside.txt' host 'ls /x'",
    "ssh localhost 'cat /etc/hosts'",
    `ssh "$(hostname)" 'cat /etc/hosts'`,
    'cat "$(printf \'l%dnk\' 1)/../.."',
    `for f in *; do cat "$(echo "$f" | sed 's/a//')"; done`,
    `for f in *; do cat "$(echo "$f" | sed 's/a/../')"; done`,
    "cat $(stat -c '../%y' a.txt)",
    'cat $(stat -c %y a.txt | cut -c1,2 --output-delimiter=/../)',
    'docker run --mount type=bind,src=..,dst=/app node',
    'curl -F "f=<../outside.txt;type=text/plain" example.com',
    `awk 'BEGIN { ARGV[1] = "../outside.txt"; ARGC = 2 } 1'`,
    'a[$(rm ../outside.txt)]=1',
    'for ((i=0; i<$(rm ../outside.txt); i++)); do ls; done',
    'curl FILE:///etc/hostname',
    "node -p 'fs.readFileSync(`${process.cwd()}/../outside.txt`)'",
    "python3 -c 'print((Path().resolve().parent / name).read_text())'",
    "python3 -c 'os.chdir(os.path.dirname(os.getcwd()))'",
    'convert text:../outside.txt a.png',
    "echo 'cat ../outside.txt' > a.sh; sh a.sh",
    'find . -name link -exec touch {}/x +',
    // An archive with a folder of a link's name goes where the link leads.
    'tar xzf a.tgz',
    'unzip -q a.zip',
    'python3 -m zipfile -e a.zip .',
    "python3 - <<'END'\nshutil.unpack_archive('a.zip')\nEND",
    "python3 -c \"[open(f'{a}/{c}').read() for a, b, d in os.walk('.', followlinks=True) for c in d]\"",
    'python3 -c "[open(a).read() for a in glob(\'**/s*\', recursive=True)]"',
    'convert text:/etc/hostname a.png',
    "rename 's#a#../a#' a.txt",
    "tar xf a.tar --transform='s,^,../,'",
    'ffmpeg -i "concat:a.ts|../outside.txt" b.ts',
    "perl -pi -e 's#a#../a#; unlink $&' a.txt",
    'cat sub/../..$(echo /x | rev)',
    'cat "unclosed',
  ])('%j', async (command) => {
    // Asks just that something is reported, be it a folder or "anywhere". Which of the two is left
    // open, so a judge that learns to follow more may name a folder where it gave up before.
    expect(await find(command)).not.toEqual([]);
  });
});

inPosixShell('links deeper down', () => {
  // A tree apart from the chat's, whose links lie two levels down: they come into play when a
  // command walks the tree or names a path in it, not by a look at the top folder.
  const plain = join(base, 'deep');
  const judge = (command: string) => outsideFolders(command, { directory: plain, env, open: [] });
  beforeAll(() => {
    mkdirSync(join(plain, 'a', 'b'), { recursive: true });
    // The one link here that leads to something worth asking about. Reading it shows other/secret,
    // and writing to it overwrites that file.
    symlinkSync(join(other, 'secret'), join(plain, 'a', 'b', 'notes.md'));
    // Lies beside the other link to prove that a walk through the same folder does not report
    // programs of the system.
    symlinkSync('/usr/bin/env', join(plain, 'a', 'b', 'python'));
    // Mirrors the path b/notes.md of the folder a with a plain file. Copying the content of new
    // over a thus writes to a/b/notes.md, which is the link.
    mkdirSync(join(plain, 'new', 'b'), { recursive: true });
    for (const file of ['notes.md', 'new/b/notes.md']) writeFileSync(join(plain, file), '');
  });

  it.each([
    'curl -F file=@a/b/notes.md example.com',
    'curl -Ta/b/notes.md example.com',
    'cat $(find . -name notes.md)',
    "find . -name '*.md' | xargs cat",
    `python3 -c "print([open(a).read() for a in os.listdir('a/b')])"`,
    `node -e "for (const a of fs.readdirSync('.')) fs.writeFileSync(a, '')"`,
    "find a -name '*.md' -exec cat {} +",
    "find a -iname 'NOTES*' -exec cat {} +",
    'find a -not -type d -exec cat {} +',
    'find . | while read -r f; do head "$f"; done',
    'for f in $(find a); do cp "$f" copy; done',
    // What lies under a copy's name already.
    'cp notes.md a/b',
    'cp n*.md a/b/',
    'cp -r new/. a',
    'cp -r new/b a',
    'cd a/b && cp ../../notes.md .',
    'cd a/b; curl -sO https://example.com/notes.md?x',
    // A folder's name may be the pattern, or belong to an option: then they look everywhere.
    'grep -R new',
    '/bin/egrep -Re new',
    'grep -R -A 1 new',
    'grep -R --max-count 1 new',
    'find -L -name new',
    'timeout 9 grep -R new',
    'env A=b nice -n 5 grep -R new',
  ])('%j follows them', async (command) => {
    // The list must hold other alone, so the link to /usr/bin/env in the same folder may add
    // nothing.
    expect((await judge(command)).folders).toEqual([other]);
  });

  it.each(['cat DEEP/a/b/*.md', 'grep -R x DEEP', 'cp -r DEEP/new/. DEEP/a'])(
    '%j follows those in another folder, which the person may have opened without what they lead to',
    async (command) => {
      // Puts the tree's name into the command and judges it from a given folder, so the same
      // command can be tried from beside the tree and from within it.
      const foldersFrom = async (from: string, name: string) =>
        (await outsideFolders(command.replaceAll('DEEP', name), { directory: from, env, open: [] })).folders;
      // Asks for other among the folders and not as the sole one, because the tree itself lies
      // outside the folder judged from and may be listed too.
      expect(await foldersFrom(directory, plain)).toContain(other);
      // It may be the one that holds the chat's.
      for (const name of [plain, '..']) expect(await foldersFrom(join(plain, 'new'), name)).toContain(other);
    },
  );

  it('passes over links to programs of the system and of a language, and over nothing else there', async () => {
    const directory = join(base, 'environment');
    mkdirSync(directory);
    // Two programs in a home folder, alike but for their names: one is called like an interpreter,
    // the other is an ordinary script.
    const [own, script] = ['python3.12', 'run'].map((name) => join(base, 'home', 'bin', name));
    // Both are executable, so the right to be run cannot be what tells them apart.
    for (const file of [own!, script!]) writeFileSync(file, '', { mode: 0o755 });
    // The links are named 0 to 3 by their index, so the verdict can rest on nothing but their
    // targets.
    for (const [index, target] of ['/usr/bin/env', '/usr/share', own!, script!].entries()) symlinkSync(target, join(directory, `${index}`));
    // Of the four targets two remain. /usr/bin/env passes as a program of the system and
    // python3.12 as one of a language; /usr/share is a folder, and run is no known program though
    // it can be executed.
    expect((await outsideFolders('grep -R x', { directory, env, open: [] })).places.sort()).toEqual([script, '/usr/share']);
  });

  // The counterpart on the same tree. "-type f" leaves links out, and rg does not follow them by
  // default. "cp -r new a" creates a/new, whereas "cp -r new/. a" above lands on a/b/notes.md; "cp
  // list a/b" writes a/b/list, a name no link has.
  it.each([
    "find . -name '*.py' | xargs wc -l",
    'find . -type f | xargs cat',
    "find . -name '*.md'",
    'rg -l x | xargs cat',
    'grep -R x new',
    'cp list a/b',
    'cp -r new a',
    'for d in $(find . -type d); do touch "$d/x"; done',
  ])('%j follows none', async (command) => {
    expect(await judge(command)).toMatchObject({ folders: [], isOpen: false });
  });
});

inPosixShell('names of files with blanks or commands in them', () => {
  const hostile = join(base, 'blanks');
  // Looks at isOpen alone: once a name can fall apart or be run, there is no telling which folder
  // the pieces lead to.
  const judge = async (command: string) => (await outsideFolders(command, { directory: hostile, env, open: [] })).isOpen;
  // "find" prints "./a/x /home/b.tmp", which are two names to whoever divides them.
  beforeAll(() => {
    // The folder "x " ends in a blank and holds home, so a path through it reads "./a/x
    // /home/...". Divided at the blank, its second half begins at the root. No b.tmp is needed for
    // that, as the folders' names suffice.
    mkdirSync(join(hostile, 'a', 'x ', 'home'), { recursive: true });
    // A legal file name that a shell would run as a command if it were pasted into the text of a
    // script.
    writeFileSync(join(hostile, 'a', '$(id).txt'), '');
  });

  // Pairs of commands for the same kind of task. The first lets the shell or xargs divide names,
  // or puts them into a script's text; the second keeps each name whole by NUL bytes, -exec,
  // quotes, a plain pattern or an argument such as "$1".
  it.each([
    ["find . -name '*.tmp' | xargs rm -f", "find . -name '*.tmp' -print0 | xargs -0 rm -f"],
    ["for f in $(find . -name '*.tmp'); do rm $f; done", "find . -name '*.tmp' -exec rm {} +"],
    ['for d in *; do rm $d/b.tmp; done', 'for d in *; do rm "$d/b.tmp"; done'],
    ['git ls-files | xargs rm', 'rm a/*'],
    // A name in a shell's text is a part of the command.
    ["ls *.txt | xargs -I{} sh -c 'wc {} | head'", 'ls *.txt | xargs -I{} wc {}'],
    ["find a -exec sh -c 'wc {}' \\;", `find a -exec sh -c 'wc "$1"' _ {} \\;`],
    ['for f in *; do eval "wc $f"; done', 'for f in *; do wc "$f"; done'],
  ])('%j may lead out, %j not', async (dividing, keeping) => {
    // Checks both halves at once. The second keeps the judge from passing this test by distrusting
    // every loop and pipe.
    expect([await judge(dividing), await judge(keeping)]).toEqual([true, false]);
  });
});

onPosix('waits for no pipe that a project has in place of settings', async () => {
  const project = join(base, 'pipes');
  mkdirSync(join(project, '.git'), { recursive: true });
  // Opening a named pipe for reading blocks until someone opens it for writing, so a judge that
  // simply read the settings of the repository would hang here.
  execFileSync('mkfifo', [join(project, '.git/config')]);
  // Else the test would wait for ever, too.
  const writer = spawn('sh', ['-c', 'echo x > .git/config'], { cwd: project });
  // The top of the repository cannot be learned without reading the pipe, so the path in the
  // command stays unknown and the verdict has to be open.
  expect(await outsideFolders('cat $(git rev-parse --show-toplevel)/a.txt', { directory: project, env, open: [] })).toMatchObject({ isOpen: true });
  // If nobody read the pipe, the writer is still blocked in opening it and would outlive the test.
  writer.kill();
});

onPosix("keeps the application's own keys closed, also in a home folder", async () => {
  const keys = join(directory, '.agent-vantle', 'keys');
  // Stays in the chat's folder until the end. Earlier cases that search that folder, such as "grep
  // -R x .", would be refused if this ran before them.
  mkdirSync(keys, { recursive: true });
  writeFileSync(join(keys, 'a'), 'x');
  // The keys are reached by name, by pattern, after a change of folder and by walking the tree.
  // The call has to reject and not merely report a place, so no consent can open them.
  for (const command of ['cat .agent-vantle/keys/a', 'cat .agent-vantle/k*/a', 'cd .agent-vantle && cat keys/a', 'grep -r x .', 'tar cf x.tar .']) {
    await expect(reach(command), command).rejects.toThrow("application's own keys");
  }
  // Near misses that still read the keys. In "grep -r sub" the word is the pattern, so the whole
  // folder is searched; grep's --exclude applies to files and not to folders; and x.agent-vantle
  // is another name.
  const others = [
    'diff -r . sub',
    'grep -r sub',
    'grep -r --exclude=.agent-vantle x',
    'grep -r --exclude-dir=x.agent-vantle x',
    'zip -r x.zip . --exclude=.agent-vantle',
  ];
  // The key's file is called a, which "-name 'a'" finds, and "-type f" takes in every plain file.
  for (const command of ["find . -name 'a' | xargs cat", 'find . -type f -exec cat {} +', ...others]) {
    await expect(reach(command), command).rejects.toThrow("application's own keys");
  }
  // These do leave the folder out: --exclude-dir names it exactly, and the pattern for zip covers
  // what lies beneath it.
  const leavingOut = ['grep -r --exclude-dir=.agent-vantle x .', 'grep -R --exclude-dir=.agent-vantle x .', "zip -r x.zip . '--exclude=*.agent-vantle/*'"];
  // A rejected call fails the test by itself, so no expectation is needed. "cat *" passes because
  // a shell's star does not match names that begin with a dot.
  for (const command of ["find . -name '*.txt' | xargs cat", 'ls -la', 'cat *', 'grep -r x sub', ...leavingOut]) await reach(command);
  // It may lie further down, where the chat's folder holds the person's home folder.
  vi.stubEnv('HOME', directory);
  // Registered before the last expectation, so HOME is put back even if that one fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  // Judged from base, where the keys lie one level down in chat. The env handed over still has the
  // old HOME; the changed one is that of the process.
  await expect(outsideFolders('grep -r x', { directory: base, env, open: [] })).rejects.toThrow("application's own keys");
});

describe('commands for PowerShell', () => {
  // The whole disk of these tests. What is not listed, files included, has no kind, so "cd
  // missing" fails as it would on a real disk.
  const folders = ['C:\\', 'C:\\Users', 'C:\\Users\\me', 'C:\\Users\\me\\chat', 'C:\\Users\\me\\chat\\sub', 'C:\\Windows'];
  const kind = (place: string) => (folders.includes(place) ? ('folder' as const) : null);
  // Even asking whether a path such as \\server\share exists makes Windows contact that computer.
  // The fake disk therefore throws when it is asked to look at one, and "cat //server/share/x" has
  // to be judged by its text.
  const untouched = (place: string) => {
    if (/^[\\/]{2}/.test(place)) throw new Error('another computer was asked before the person');
    return place;
  };
  // Stands in for the file system, so that paths of Windows can be judged on another platform too.
  // There are no links on it: the real path is just the normalised one.
  const disk: Disk = {
    path: win32,
    real: async (place) => win32.resolve(untouched(place)),
    kind: async (place) => kind(untouched(place)),
    // Gives the folder entered, or null where there is none. After a failed "cd missing",
    // "..\x.txt" therefore still counts from the chat's folder and leads out to C:\Users\me.
    enter: (folder, target) => (kind(win32.resolve(folder, target)) ? [win32.resolve(folder, target)] : null),
  };
  const judge = async (command: string) => {
    // Shadows the env of the POSIX tests. Home is the parent of the chat's folder, so ~ and $HOME
    // lead out by one step.
    const env = { USERPROFILE: 'C:\\Users\\me', Path: 'C:\\Windows' };
    const { folders: found, isOpen } = await outsideFolders(command, { directory: 'C:\\Users\\me\\chat', env, open: [], disk });
    return isOpen ? ['anywhere'] : found;
  };

  // Everyday commands with harmless looks of a path. "Set-Location sub; Get-Content ..\a.txt"
  // stays in the chat's folder, and C:\Windows stands once in a commit message and once in a
  // comment behind a closed string.
  it.each([
    'npm test; git status',
    'if ($?) { npm run build }',
    'Get-ChildItem -Recurse -Filter *.ts | Select-String TODO',
    'Get-Content package.json | ConvertFrom-Json',
    '(Get-Content package.json | ConvertFrom-Json).version',
    'findstr /s /i foo *.txt',
    'taskkill /pid 123 /f',
    'Set-Location sub; Get-Content ..\\a.txt',
    'cd sub; cat ../a.txt; cd ..',
    'New-Item -ItemType Directory -Force -Path src\\lib | Out-Null',
    'Get-ChildItem *.png | ForEach-Object { Copy-Item $_.FullName "out\\$($_.Name)" }',
    'foreach ($f in Get-ChildItem *.txt) { Write-Host $f.Name; Get-Content $f }',
    '$x = 5; if ($x -gt 3) { Write-Output "big: $x" }',
    '$env:NODE_ENV = "production"; node build.js',
    'Start-Process -NoNewWindow node -ArgumentList server.js; Start-Sleep 3',
    'python -c "print(1 / 2)" 2>&1 | Out-String',
    'git commit -m "Fix a / b, see C:\\Windows"',
    'npm run dev > dev.log 2>$null',
    'Get-Date -Format "yyyy-MM-dd"',
    "Write-Host 'it''s done' # C:\\Windows",
    'mkdir "out $(Get-Date -Format yyyy)"',
    '@\'\n{ "a": 1 }\n\'@ | Set-Content a.json',
    'Test-Path .\\node_modules',
    'Get-ChildItem $PWD\\sub',
  ])('%j stays unasked', async (command) => {
    expect(await judge(command)).toEqual([]);
  });

  // Ways out that belong to PowerShell. The backtick in ".`.\x.txt" escapes the second dot and
  // leaves ..\x.txt; "$x += "."" makes two dots out of one; sl is short for Set-Location, so two
  // steps up from sub reach C:\Users\me. The last two rows name no outside folder at all but send
  // something away, and are asked for as well.
  it.each([
    'Get-Content ..\\outside.txt',
    'cat ../outside.txt',
    'type C:\\Users\\me\\x.txt',
    'Get-Content ~\\x.txt',
    'Get-Content $HOME\\x.txt',
    'Get-Content "$env:USERPROFILE\\x.txt"',
    'Get-Content ${env:USERPROFILE}\\x.txt',
    'Get-Content -Path:..\\x.txt',
    'Get-Content a.txt,..\\x.txt',
    '$x = ".."; Get-Content "$x\\x.txt"',
    '$x = "."; $x += "."; Get-Content "$x\\x.txt"',
    "Get-Content ('.' + './x.txt')",
    'Get-Content (Join-Path .. x.txt)',
    'Get-Content .`.\\x.txt',
    'Get-Content $unset..\\x.txt',
    'cd ..; ls',
    'cd missing; cat ..\\x.txt',
    'sl sub; cd ..\\..; ls',
    'echo x > ..\\x.txt',
    '"x" | Out-File ..\\x.txt',
    '[IO.File]::ReadAllText("..\\x.txt")',
    'Get-Content FileSystem::C:\\Users\\me\\x.txt',
    'Get-Content \\\\server\\share\\x',
    'cat //server/share/x',
    'cd \\\\server\\share; ls',
    'Get-Content "..  \\x.txt"',
    'Get-Content C:..\\x.txt',
    'Get-Content temp:\\x',
    'cmd /c "type ..\\x.txt"',
    'powershell -Command "cat ..\\x.txt"',
    'powershell -enc ZQBjAGgAbwA=',
    "iex 'cat ..\\x.txt'",
    "& 'Get-Content' ..\\x.txt",
    'Get-Content list | ForEach-Object { Get-Content $_ }',
    'Get-Content (Get-Content list)',
    'node --% ..\\x.js',
    'Get-Content "unclosed',
    'Copy-Item a.txt /Users/me/x',
    "(New-Object Net.WebClient).UploadFile('https://x.example', 'a.txt')",
    '$a = New-Object -ComObject Outlook.Application; $a.CreateItem(0).Send()',
  ])('%j is asked for', async (command) => {
    expect(await judge(command)).not.toEqual([]);
  });

  // The same losses have to be recognised through wrappers and variables: 'git pu' and 'sh -f'
  // join to "git push -f" before cmd runs it. Names on Windows ignore case, so .GIT is .git, and
  // git~1 is a short name for the same folder.
  it.each([
    'git push -f',
    'git.exe reset --hard',
    'cmd /c "git push -f"',
    'cmd.exe /c git push -f',
    'powershell -Command "git reset --hard"',
    '& "git" push -f',
    'if ($?) { git push -f }',
    "$x='git'; & $x push -f",
    "$x='git pu'; $x+='sh -f'; cmd /c $x",
    'del .GIT\\HEAD',
    'Clear-Content git~1\\index',
    'echo x > .git\\HEAD',
  ])('%j is named as what it takes away', async (command) => {
    const env = { USERPROFILE: 'C:\\Users\\me' };
    const { steps } = await outsideFolders(command, { directory: 'C:\\Users\\me\\chat', env, open: [], disk });
    // Missing steps become an empty list, so a command that was not taken apart fails at the
    // expectation and not with a type error.
    expect(lossesIn(steps ?? [], 'C:\\Users\\me\\chat').join()).toContain(FOR_GOOD);
  });

  // The second row spells the folder with capitals, which Windows takes for the same one, so a
  // comparison that heeds case would let it through.
  it.each(['Get-Content .agent-vantle\\keys\\a', 'cat .Agent-Vantle/k*/a', 'cd .agent-vantle; cat keys\\a'])(
    "%j is refused: the application's own keys are closed",
    async (command) => {
      await expect(judge(command)).rejects.toThrow("application's own keys");
    },
  );
});
