/** What a year of work leaves behind: many chats, a big folder, a long conversation. */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Application } from './harness';

/**
 * The names of the bench's figures quote the number of chats, files and turns as text, so a change
 * here has to be made there too.
 */
export const CHATS = 2_000;
export const FILES = 50_000;
/**
 * The bench builds its questions from the second word of these two titles, so that word has to
 * differ between them.
 */
export const LONG_CHAT = 'The long chat';
export const SHORT_CHAT = 'The short chat';
/** A long Markdown file, which the short chat wrote. */
export const HANDBOOK = 'handbook.md';
/**
 * Turns of the long chat; the other chats get two.
 */
const LONG_TURNS = 200;
const FOLDERS = 10;
const DAY = 86_400_000;

const SUBJECTS = ['Tide tables', 'Harbour fees', 'Ferry plan', 'Crew roster', 'Storm report', 'Fuel invoice', 'Lighthouse repair'];
const PARAGRAPH = 'The **harbour office** asks for the tables by Friday; see `tides/north.csv` and [the plan](https://example.com/plan) for what changed.';

/** A Markdown text of about so many characters, of what such files hold. */
export function markdown(length: number): string {
  const parts: string[] = [];
  // The four kinds of part take turns until the count reaches the length. Parts are never cut, so
  // the text usually runs over by some of the last one; a length of 0 gives an empty text.
  for (let size = 0, part = 0; size < length; part++) {
    const next = [
      `## Part ${part}\n\n${PARAGRAPH} ${PARAGRAPH}`,
      `- ${SUBJECTS.join('\n- ')}`,
      '| Place | Height |\n|---|---|\n| North pier | 3.2 m |\n| South pier | 2.9 m |',
      '```js\nconst tide = tables.find(({ place }) => place === "north");\nconsole.log(tide.height);\n```',
    ][part % 4]!;
    parts.push(next);
    // The 2 stands for the blank line that join puts between parts.
    size += next.length + 2;
  }
  return parts.join('\n\n');
}

function fillProject(folder: string): void {
  for (let group = 0; group < 100; group++) {
    const place = join(folder, 'archive', `group-${group}`);
    mkdirSync(place, { recursive: true });
    // 100 groups of 500 files make the 50,000, spread so that no single folder holds them all.
    for (let file = 0; file < FILES / 100; file++) writeFileSync(join(place, `note-${file}.txt`), `Note ${group}.${file}\n`);
  }
  writeFileSync(join(folder, HANDBOOK), markdown(570_000));
}

/** A conversation as the engine keeps it: questions, steps with their output, answers. */
function conversation(turns: number, end: number): string {
  const entries: unknown[] = [];
  for (let turn = 0; turn < turns; turn++) {
    // Turns are a minute apart and lead up to the end: with 200 turns the first lies 200 minutes
    // before it, the last one minute.
    const created = end - (turns - turn) * 60_000;
    const step = {
      type: 'tool',
      id: `call_${turn}`,
      name: 'shell',
      state: {
        status: 'completed',
        input: { command: `wc -l notes-${turn}.txt` },
        content: [{ type: 'text', text: `${'output of the command\n'.repeat(60)}` }],
      },
      time: { created, completed: created + 900 },
    };
    // Only the last turn contains this step. Its path names the handbook, which the bench then
    // opens from the short chat.
    const file = {
      type: 'tool',
      id: `call_${turn}w`,
      name: 'write',
      state: { status: 'completed', input: { filePath: HANDBOOK, content: 'See the file.' }, content: [{ type: 'text', text: 'Written.' }] },
      time: { created, completed: created + 900 },
    };
    const answer = { type: 'text', text: `${markdown(900)}\n\nThat was question ${turn}.` };
    entries.push({ put: { id: `msg_${turn}q`, type: 'user', text: `Question ${turn} about ${SUBJECTS[turn % SUBJECTS.length]}`, time: { created } } });
    entries.push({
      put: {
        id: `msg_${turn}r`,
        type: 'assistant',
        agent: 'build',
        model: { id: 'vantle-flash' },
        content: [step, ...(turn === turns - 1 ? [file] : []), answer],
        finish: 'stop',
        tokens: { input: 9_000, output: 300, reasoning: 0, cache: { read: 0 } },
        time: { created: created + 1, completed: created + 5_000 },
      },
    });
  }
  // One JSON object on each line, each line ended by a line break.
  return entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
}

/** Fills the home and the project of an application that is signed in, has a chat and was quit. */
export function fill({ home, folder, project }: Application): void {
  const engine = join(home, 'engine');
  const store = join(engine, 'vantle', 'data', 'engine.db');
  const read = (name: string) => JSON.parse(readFileSync(join(engine, name), 'utf8'));
  // Both files are read and extended, not made anew, which is why the application must have run
  // before and must not be running now.
  const index = read('session-index.json');
  const owners = read('session-owners.json');
  // The filled chats get the owner of the chat that exists already, so at least one entry has to
  // be there.
  const owner = Object.values(owners.owners)[0];
  const now = Date.now();

  const folders = [project, ...Array.from({ length: FOLDERS - 1 }, (_, number) => join(folder, `Project ${number + 1}`))];
  for (const place of folders) mkdirSync(place, { recursive: true });
  mkdirSync(join(store, 'chats'), { recursive: true });
  const sessions: string[] = [];
  for (let number = 0; number < CHATS; number++) {
    const id = `ses_filled${String(number).padStart(6, '0')}`;
    // The two chats that the bench opens work in the project itself. The others go round the ten
    // folders: number 13 lands in Project 3, number 20 in the project again.
    const directory = number < 2 ? project : folders[number % FOLDERS]!;
    // Numbers 0 and 1 take the fixed titles, the rest a subject and their number: 10 % 7 is 3, so
    // number 10 is "Crew roster 10", which the bench searches for.
    const title = [SHORT_CHAT, LONG_CHAT][number] ?? `${SUBJECTS[number % SUBJECTS.length]} ${number}`;
    // Spreads the chats evenly over a year, newest first: each is about 4.4 hours older than the
    // one before, and number 1,000 is half a year old.
    const updated = now - (number * 365 * DAY) / CHATS;
    const usage = { input: 9_000, output: 300, reasoning: 0, cache: { read: 0 } };
    const model = { id: 'vantle-flash', providerID: 'agentvantle' };
    sessions.push(JSON.stringify({ put: { id, title, location: { directory }, model, time: { created: updated, updated }, usage, permissions: [] } }));
    // The id links four places: this file's name, the line in chats.jsonl, the index and the
    // owners. They have to agree for each chat.
    writeFileSync(join(store, 'chats', `${id}.jsonl`), conversation(number === 1 ? LONG_TURNS : 2, updated));
    index.conversations[id] = { engineSessionId: id, archived: false, pinned: false, createdAt: updated, directory, project: directory };
    owners.owners[id] = owner;
  }
  // Appended, so the chat from the first run stays in the list.
  appendFileSync(join(store, 'chats.jsonl'), `${sessions.join('\n')}\n`);
  writeFileSync(join(engine, 'session-index.json'), JSON.stringify(index));
  writeFileSync(join(engine, 'session-owners.json'), JSON.stringify(owners));
  fillProject(project);
}
