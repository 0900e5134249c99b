/** The chat screen's views in the states that a person meets: `?page=chat`. */
import { type ReactNode, useEffect, useRef } from 'react';
import {
  AccountMenu,
  Composer,
  type ComposerHandle,
  DownloadMenu,
  FolderChip,
  type FolderLabels,
  Icon,
  IconButton,
  MediaRow,
  ModelMenu,
  QueueBar,
  Sidebar,
  type SidebarFolder,
  Thread,
  type ThreadProps,
  TodoList,
  type ToolRow,
  type UiFile,
  type UiRow,
} from '../src';
import { ANSWER, picture } from './content';

const log = (...values: unknown[]) => console.log(...values);
/**
 * Read once, when the module loads, so all rows count their times from the same moment, however
 * often they are drawn.
 */
const now = Date.now();
const COLOURS = ['#2b6b5c', '#8f5b00', '#3f78c9', '#9358c4', '#d0493c'];

/**
 * The name serves as the id as well, so names within one list have to differ. `url` stays empty
 * because `fileHref` below makes the address from the name.
 */
const file = (name: string, more: Partial<UiFile> = {}): UiFile => ({ id: name, name, url: '', size: 48_200, ...more });
/**
 * Without `more` this is a step that went well and took 11 seconds, from 42 to 31 seconds ago.
 * `more` is spread last, so a running step has to pass `endedAt: undefined` explicitly: leaving it
 * out would keep the end time from here.
 */
const step = (id: string, name: string, more: Partial<ToolRow> = {}): ToolRow => ({
  kind: 'tool',
  id,
  name,
  status: 'ok',
  summary: '',
  files: [],
  startedAt: now - 42_000,
  endedAt: now - 31_000,
  ...more,
});
/**
 * `more` comes last here too and may replace the text: row `u3` below is made with the text "A4",
 * then sets it to an empty string and carries an `answer` instead.
 */
const sent = (id: string, text: string, more = {}): UiRow => ({ kind: 'user', id, text, images: [], at: now - 60_000, ...more });

const LABELS: Record<string, string> = { shell: 'Ran a command', read: 'Read a file', write: 'Wrote a file', app_step: 'Agent Vantle' };
/**
 * Takes the colour from the length of the name, so a file keeps its picture on each draw:
 * `harbour-tall.png` has 16 letters, 16 % 5 is 1, and that gives the second colour, 600 wide and
 * 1000 high because of `tall`. The 5 has to stay the length of `COLOURS`. Other endings, such as
 * `.pdf` or `.webm`, give an empty address.
 */
const fileHref = ({ name }: UiFile) => (/\.(?:png|jpg|mp4)$/.test(name) ? picture(COLOURS[name.length % 5]!, name.includes('tall') ? 600 : 1600, 1000) : '');
const fileActions = ({ name }: UiFile) => (
  <DownloadMenu
    name={name}
    onDownload={() => log('download')}
    items={[
      { label: 'Show in folder', onSelect: log },
      { label: 'Copy path', onSelect: log },
    ]}
  />
);

/**
 * The defaults stand before `{...more}`, so a sample can replace any of them, while `rows` is
 * taken out and passed by itself. Tools that `LABELS` lacks get "Used" and their name, as
 * `media_generate` does. The download of all files takes two seconds, long enough to see the view
 * while it waits.
 */
function Conversation({ rows, ...more }: Partial<ThreadProps> & { rows: UiRow[] }) {
  return (
    <Thread
      rows={rows}
      toolLabel={(tool) => LABELS[tool] ?? `Used ${tool}`}
      activityLabel={(tool) => (tool === 'shell' ? 'Running a command' : '')}
      fileHref={fileHref}
      fileActions={fileActions}
      onOpenFile={log}
      onRegenerate={log}
      onEditMessage={async () => null}
      onFeedback={log}
      onReply={log}
      onPath={log}
      onDownloadAll={() => new Promise((done) => setTimeout(done, 2000))}
      onCreateDocument={async () => file('tides.docx')}
      modelLabel="Vantle Pro"
      lastActions={<IconButton icon="undo" label="Undo the last turn" className="is-small" />}
      {...more}
    />
  );
}

/**
 * The times run on from row to row: the message a minute ago, the steps from 42 to 31 seconds ago,
 * the answer 30 seconds ago. All three steps share the same times, since none of them sets its
 * own.
 */
const FINISHED: UiRow[] = [
  sent('u1', 'Make a page about tides, and a report that I can print.', {
    images: [picture('#2b6b5c', 800, 500)],
    chips: ['tide-table-2026.csv', 'notes.txt'],
  }),
  { kind: 'reasoning', id: 'r1', text: 'The table first.', streaming: false, durationMs: 12_000 },
  step('t1', 'read', { summary: 'tide-table-2026.csv' }),
  step('t2', 'write', { summary: 'site/index.html', files: [file('site/index.html')] }),
  step('t3', 'shell', { summary: 'Print the report', files: [file('out/tides.pdf', { size: 2_480_000 })] }),
  { kind: 'assistant', id: 'a1', text: ANSWER, streaming: false, at: now - 30_000 },
];

/**
 * Three finished pictures match the `count` of 3, and the one with `tall` in its name comes out
 * upright, as the answer below them says. After that come a message that answers a question, a
 * stop, and an error as the last row.
 */
const PICTURES: UiRow[] = [
  sent('u2', 'Now three pictures of the harbour.'),
  step('t4', 'media_generate', {
    image: { count: 3, aspect: '16:9', etaMs: 20_000 },
    files: [file('harbour-at-dawn.png'), file('harbour-tall.png'), file('harbour-at-night.png')],
  }),
  { kind: 'assistant', id: 'a2', text: 'Here are three. The second one is upright, for the cover.', streaming: false, at: now - 3_600_000 },
  sent('u3', 'A4', { answer: { question: 'Which paper size should the report use?', options: [{ label: 'A4' }, { label: 'Letter' }], words: 'A4' }, text: '' }),
  { kind: 'system', id: 's1', message: 'Stopped.' },
  sent('u4', 'Go on'),
  { kind: 'error', id: 'e1', message: 'Agent Vantle is busy right now. Wait a moment, then send your message again.' },
];

/**
 * The order counts: `ChatSamples` also shows `WORKING.slice(0, 6)`, which ends with the running
 * `ffmpeg` step and leaves out the two subagents. A row added before that step would push it out
 * of the slice. The subagents come from one `map`: index 0 still runs and has no end, index 1 is
 * done and its agent worked for 28 seconds, from 40 to 12 seconds ago.
 */
const WORKING: UiRow[] = [
  sent('u5', 'Render the film'),
  step('t5', 'read', { summary: 'scenes/one.md' }),
  step('t6', 'read', { summary: 'scenes/two.md' }),
  { kind: 'assistant', id: 'n1', text: 'Both scenes are there. I render the first one now.', streaming: false },
  step('t7', 'shell', { summary: 'npm test', command: 'npm test', output: '3 failed', status: 'error' }),
  step('t8', 'shell', {
    summary: 'ffmpeg -i scenes/one.mov -vf scale=1920:-2 out/one.mp4',
    status: 'running',
    endedAt: undefined,
    files: [file('frames/1.png'), file('frames/22.png')],
  }),
  ...['Cut the second scene', 'Write the subtitles'].map((title, index) =>
    step(`h${index}`, 'subagent', {
      status: index ? 'ok' : 'running',
      endedAt: index ? now : undefined,
      agent: { agentId: `h${index}`, title, status: index ? 'ok' : 'running', startedAt: now - 40_000, endedAt: index ? now - 12_000 : undefined },
    }),
  ),
];

/**
 * `startedAt: now` replaces the usual 42 seconds ago, which would already lie past the estimate of
 * 20 seconds. So the step is fresh when the page loads, with two pictures to come and no files
 * yet.
 */
const MAKING: UiRow[] = [
  sent('u6', 'Two more'),
  step('t9', 'media_generate', { status: 'running', startedAt: now, endedAt: undefined, image: { count: 2, aspect: '4:3', etaMs: 20_000 } }),
];

/**
 * These words are file names and also decide how each upload ends: `upload` in `Box` looks at how
 * the name starts. Renaming `uploading` or `failed` here without changing it there would turn both
 * into uploads that succeed.
 */
const STATES = ['ready', 'picture', 'uploading', 'failed'];

/**
 * `filled` is for this sample alone and is taken out; the other props go on to `Composer` after
 * the defaults, so they win over them. `onSend` answers false for every message.
 */
function Box({ filled, ...more }: { filled?: boolean; text?: string; busy?: boolean; large?: boolean; disabled?: boolean; quote?: { text: string } }) {
  const handle = useRef<ComposerHandle>(null);
  const { text } = more;
  // Runs after the first draw, when the ref is set, which is why `handle.current!` holds. Text and
  // files go in through the composer's handle. Both dependencies are plain values, so drawing
  // again with the same props doesn't fill the box a second time.
  useEffect(() => {
    if (text) handle.current!.setDraft(text);
    if (filled)
      handle.current!.attach(STATES.map((name) => new File([name], name === 'picture' ? 'a-rather-long-name-of-a-harbour-picture.png' : `${name}.pdf`)));
  }, [text, filled]);
  return (
    <Composer
      ref={handle}
      placeholder="Ask for anything"
      maxFiles={10}
      validate={() => {}}
      upload={async ({ name }) => {
        // This promise never settles, so the file stays in the state of being uploaded for as long
        // as the page is open.
        if (name.startsWith('uploading')) await new Promise(() => {});
        // Thrown inside an async function, this rejects the upload with a message for the person.
        if (name.startsWith('failed')) throw new Error('This file is too large. Attach files of up to 20 MB.');
        // Only names that end in `png` bring an `imageUrl`; for others the condition is false, and
        // spreading false adds nothing. `ready.pdf` thus ends as a plain document and the long
        // harbour name as a picture.
        return { saved: { path: `/${name}`, name }, ...(name.endsWith('png') && { imageUrl: picture('#2b6b5c', 80, 80) }) };
      }}
      build={(words) => words}
      onSend={async () => false}
      onStop={log}
      onQuoteRemove={log}
      queueWhileBusy
      attachmentNote={filled ? 'Documents are read on this computer.' : undefined}
      slashItems={['pdf', 'slides', 'translate'].map((key) => ({ key, hint: `Make or change ${key} with care` }))}
      picker={
        <ModelMenu
          label="Vantle Pro"
          auto={false}
          autoSummary="Picks a model for each message"
          rows={[
            { id: 'a', name: 'Vantle Pro', summary: 'For long, careful work', locked: false, badge: '', selected: true },
            { id: 'b', name: 'Vantle Max', summary: 'For the hardest questions', locked: true, badge: 'Plus', selected: false },
          ]}
          onAuto={log}
          onPick={() => true}
        />
      }
      extraControls={<IconButton icon="mic" label="Dictate" />}
      {...more}
    />
  );
}

/**
 * Used by the folders in the sidebar and by both `FolderChip` samples, so a change of words shows
 * in both places.
 */
const folderLabels: FolderLabels = {
  open: 'Open folder',
  copy: 'Copy path',
  terminal: 'Open in terminal',
  change: 'Change folder',
  disconnect: 'Disconnect folder',
  locate: 'Locate folder…',
  newChat: 'New chat in this folder',
  options: 'Folder options',
  missing: 'This folder is not there any more.',
};
const folderActions = { reveal: log, copy: log, terminal: log, change: log, locate: log, disconnect: log, newChat: log };
/**
 * None of the groups below passes a `path`, so all three folders carry this one; they differ in
 * name, key, colour and state.
 */
const folder = (more: Partial<SidebarFolder> = {}): SidebarFolder => ({
  path: '/home/ana/tides',
  collapsed: false,
  missing: false,
  labels: folderLabels,
  actions: folderActions,
  onToggle: log,
  onColor: log,
  ...more,
});

/**
 * Each item shows another case: pinned, working, waiting, a draft under an Arabic title, done, and
 * an error with no title at all. `as const` keeps each status a literal type; without it
 * TypeScript would widen it to `string`.
 */
const GROUPS = [
  { name: 'Pinned', key: 'pinned', items: [{ id: 'p', title: 'Things to buy for the boat', pinned: true }] },
  {
    name: 'tides',
    key: 'folder:tides',
    folder: folder({ color: 'teal' }),
    items: [
      { id: 'a', title: 'A page about tides', status: 'working' as const },
      { id: 'b', title: 'Which harbour has the highest water, and why does it change so much?', status: 'waiting' as const },
      { id: 'c', title: 'مواعيد المد والجزر', hasDraft: true },
      { id: 'd', title: 'Report', status: 'done' as const },
      { id: 'e', title: '', status: 'error' as const },
    ],
  },
  { name: 'old-photos', key: 'folder:photos', folder: folder({ missing: true, color: 'amber' }), items: [] },
  { name: 'invoices', key: 'folder:invoices', folder: folder({ collapsed: true }), items: [] },
];

const Account = ({ collapsed = false }) => (
  <AccountMenu
    name="Ana Sousa"
    email="ana@example.org"
    planName="Plus"
    percentLeft={64}
    resetsLabel="Resets 1 January"
    topUpPercentLeft={40}
    collapsed={collapsed}
    links={[
      { label: 'Settings', icon: 'settings', shortcut: 'Ctrl ,', onSelect: log },
      { label: 'Help', icon: 'help', onSelect: log },
    ]}
    theme="light"
    onTheme={log}
    onTopUp={log}
    onSignOut={log}
  />
);

/**
 * The cast gives `groups` the type that `Sidebar` itself asks for, instead of one inferred from
 * the samples. `activeId` is "c", the chat with the Arabic title; with `groups={[]}` no chat has
 * that id, and the list is empty.
 */
function Chats({ collapsed = false, archived = false, groups = GROUPS as Parameters<typeof Sidebar>[0]['groups'] }) {
  return (
    <Sidebar
      groups={groups}
      activeId="c"
      query=""
      emptyText="No chats yet. Your first one starts on the right."
      collapsed={collapsed}
      archived={archived}
      newChatShortcut="Ctrl N"
      onQuery={log}
      onCollapse={log}
      onToggleArchived={log}
      onNew={() => log('new')}
      onClose={log}
      onOpen={log}
      onRename={log}
      onArchive={log}
      onPin={log}
      onDelete={log}
      actionsExtra={
        <button type="button" className="av-sidebar__folder" title="Open a folder">
          <Icon name="folder" />
          <span>Open a folder</span>
        </button>
      }
      footer={<Account collapsed={collapsed} />}
    />
  );
}

const words = {
  // Positions count from one: 1 gives "Next", 3 gives "Next 3".
  next: (position: number) => (position === 1 ? 'Next' : `Next ${position}`),
  edit: 'Edit',
  remove: 'Remove',
  runNow: 'Run now',
  clear: 'Clear queue',
  reorder: 'Drag to reorder (Alt+Arrow keys)',
  attachment: 'Attachment',
  list: 'Queued messages',
};
/**
 * Spread into both queue samples. The handlers only log, so the items stay as they are whatever is
 * pressed.
 */
const queue = { words, onEdit: log, onRemove: log, onRunNow: log, onMove: log, onClear: log };

/**
 * One entry for each of four states, the third also marked as `sub`.
 */
const TODOS = [
  { id: '1', content: 'Read the tide table', status: 'completed' as const },
  { id: '2', content: 'Draw the curve of the day', status: 'in_progress' as const },
  { id: '3', content: 'Check the heights against the official table', status: 'pending' as const, sub: true },
  { id: '4', content: 'Translate the page', status: 'cancelled' as const },
];

/**
 * `Section` comes in as a prop because `samples.tsx` imports this module; importing it from there
 * would make the two depend on each other. The row of media at the end has 14 files: indexes 4 and
 * 9 are `.webm` clips, for which `fileHref` returns an empty address, and of the rest 0, 3, 6 and
 * 12 are upright. The quote repeats its sentence five times to show how a long one fits.
 */
export function ChatSamples({ Section }: { Section(props: { title: string; children: ReactNode }): ReactNode }) {
  return (
    <>
      <Section title="A finished turn">
        <Conversation rows={FINISHED} versions={['An earlier answer']} />
      </Section>
      <Section title="Pictures, a question, an error">
        <Conversation rows={PICTURES} />
      </Section>
      <Section title="Work in progress">
        <Conversation rows={WORKING} busy runProgress={38} />
        <Conversation rows={MAKING} busy />
        <Conversation rows={WORKING.slice(0, 6)} busy waitingForYou="approval" />
        <Conversation rows={[sent('u7', 'Hello')]} busy />
      </Section>
      <Section title="Message box">
        <Box />
        <Box text="A text that is ready to go" large />
        <Box busy text="One more thing" />
        <Box filled quote={{ text: `${'The tide turns within minutes and leaves little room for mistakes. '.repeat(5)}` }} />
        <Box disabled />
        <div className="samples__room" />
        <Box text="/" />
        <QueueBar items={[{ id: '1', text: '' }]} {...queue} />
        <QueueBar
          items={[
            { id: '1', text: 'Then send the report to the harbour master, with a short note that says why the heights differ' },
            { id: '2', text: 'أضف خريطة' },
            { id: '3', text: 'Last' },
          ]}
          {...queue}
        />
      </Section>
      <Section title="Chats">
        <div className="samples__sidebars">
          <Chats />
          <Chats archived groups={[]} />
          <Chats collapsed />
        </div>
      </Section>
      <Section title="Small views">
        <FolderChip path="/home/ana/tides" name="tides" missing={false} labels={folderLabels} actions={folderActions} />
        <FolderChip path="/home/ana/photos" name="old-photos" missing labels={folderLabels} actions={folderActions} />
        <div>
          <TodoList todos={TODOS} />
        </div>
        <MediaRow
          files={Array.from({ length: 14 }, (_, index) =>
            file(index % 5 === 4 ? `clip-${index}.webm` : `${index % 3 ? 'photo' : 'tall'}-of-the-harbour-${index}.png`),
          )}
          fileHref={fileHref}
          onOpenFile={log}
        />
      </Section>
    </>
  );
}
