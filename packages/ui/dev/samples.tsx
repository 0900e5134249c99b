/** Every component on one page, in both themes, text sizes and directions. `?theme=dark&dir=rtl&size=large` sets them. */
import { type ReactNode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import '../src/styles/index.css';
import '../src/composer/composer.css';
import './samples.css';
import {
  ActionCard,
  AnsweredQuestion,
  ApprovalCard,
  ConfirmDialog,
  cleanAssistantText,
  DiffList,
  DockNotice,
  DropOverlay,
  FOLDER_COLORS,
  ICON_NAMES,
  Icon,
  IconButton,
  ImageChoiceCard,
  ImageViewer,
  Mark,
  Markdown,
  PathHandlerContext,
  QuestionCard,
  ReasoningToggle,
  RevealText,
  Toast,
  UserBubble,
  useImageViewer,
  usePopover,
  userBubbleCopy,
  useUiStrings,
  viewerCopy,
} from '../src';
import { ChatSamples } from './chat-samples';
import { ANSWER, ARABIC, PATCH, picture } from './content';

/**
 * Read once, on load. The buttons in `Page` change the address, which loads the page anew, so
 * nothing here has to react to changes.
 */
const query = new URLSearchParams(location.search);
const root = document.documentElement;
// Set on the root element before anything is rendered, so the first draw already has the right
// theme, direction and text size. The values are taken as they are given, without a check against
// those that the buttons offer.
root.dataset.theme = query.get('theme') ?? 'light';
root.dir = query.get('dir') ?? 'ltr';
// The language follows the direction: only `rtl` gives Arabic, everything else, also a missing
// value, gives English.
root.lang = query.get('dir') === 'rtl' ? 'ar' : 'en';
// The parameter is called `size`, but the attribute that lands on the element is `data-text-size`.
root.dataset.textSize = query.get('size') ?? 'small';

const log = (...values: unknown[]) => console.log(...values);

/**
 * The title is also the label, which makes each section a named region for screen readers.
 * `ChatSamples` gets this component as a prop.
 */
const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h2>{title}</h2>
    {children}
  </section>
);

function Controls() {
  // Only the switch has state. The theme segments always mark the first button, and the meter's 64
  // is written twice, once for screen readers and once as the width of the bar.
  const [on, setOn] = useState(true);
  return (
    <>
      <div className="av-row is-wrapping">
        <button type="button" className="av-btn is-accent">
          Start chat
        </button>
        <button type="button" className="av-btn">
          <Icon name="folder" /> Choose folder
        </button>
        <button type="button" className="av-btn is-ghost">
          Not now
        </button>
        <button type="button" className="av-btn is-danger">
          Delete
        </button>
        <button type="button" className="av-btn is-accent" disabled>
          Send
        </button>
        <button type="button" className="av-btn is-small">
          Small
        </button>
      </div>
      <div className="av-row is-wrapping">
        <IconButton icon="plus" label="Add" />
        <IconButton icon="mic" label="Dictate" />
        <IconButton icon="pin" label="Pinned" aria-pressed />
        <IconButton icon="dots" label="More" className="is-small" />
        <IconButton icon="arrow-up" label="Send message" className="is-accent" />
        <IconButton icon="arrow-up" label="Send message later" className="is-accent" disabled />
        <button type="button" className="av-chip">
          <Icon name="folder" /> tides <Icon name="chev-down" />
        </button>
        <span className="av-chip is-boxed">
          <Icon name="file" /> report.pdf
        </span>
        <span className="av-kbd">Ctrl K</span>
      </div>
      <div className="av-row is-wrapping">
        <span className="av-badge">Draft</span>
        <span className="av-badge is-accent">Recommended</span>
        <span className="av-badge is-good">Added</span>
        <span className="av-badge is-warn">Expired</span>
        <span className="av-badge is-danger">Failed</span>
        <span className="av-dot is-accent" />
        <span className="av-dot is-good" />
        <span className="av-dot is-warn" />
        <span className="av-shimmer">Working on it</span>
        <Icon name="refresh" className="av-turning" />
      </div>
      <div className="av-field">
        <label className="av-label" htmlFor="name">
          Chat name
        </label>
        <input id="name" className="av-input" placeholder="Untitled" />
      </div>
      <div className="av-row is-wrapping">
        <div className="av-segments" role="radiogroup" aria-label="Theme">
          {(['sun', 'moon', 'monitor'] as const).map((icon, index) => (
            <button key={icon} type="button" role="radio" aria-checked={index === 0}>
              <Icon name={icon} /> {['Light', 'Dark', 'System'][index]}
            </button>
          ))}
        </div>
        <label className="av-check">
          <input type="checkbox" defaultChecked /> Remember this
        </label>
        <input type="checkbox" role="switch" aria-label="Notifications" className="av-switch" checked={on} aria-checked={on} onChange={() => setOn(!on)} />
      </div>
      <div className="av-meter" role="progressbar" aria-label="Allowance" aria-valuenow={64}>
        <span style={{ inlineSize: '64%' }} />
      </div>
      <DockNotice onDismiss={() => log('dismissed')}>You have used 80% of your monthly allowance.</DockNotice>
      <div className="av-notice is-warn">
        <Icon name="alert" />
        <span className="av-grow">The engine is restarting.</span>
      </div>
      <div className="av-notice is-danger">
        <Icon name="alert" />
        <span className="av-grow">The engine could not start.</span>
        <button type="button" className="av-btn is-small">
          Restart
        </button>
      </div>
    </>
  );
}

/**
 * `close` is left out for the copy that is always shown, where a click then does nothing. In the
 * real popover each item closes the menu and no choice is kept, so the check stays at "Automatic".
 */
const MenuItems = ({ close }: { close?(): void }) => (
  <>
    <p className="av-menu__label">Model</p>
    <button type="button" role="menuitemradio" aria-checked className="av-menu__item" onClick={close}>
      <Icon name="auto-route" />
      <span>
        Automatic
        <small>Picks a model for each message</small>
      </span>
      <Icon name="check" />
    </button>
    <button type="button" role="menuitemradio" aria-checked={false} className="av-menu__item" onClick={close}>
      <Icon name="cube" />
      <span>
        Vantle Pro
        <small>For long, careful work</small>
      </span>
    </button>
    <hr />
    <button type="button" role="menuitem" className="av-menu__item" onClick={close}>
      <Icon name="pencil" /> Rename <span className="av-hint">F2</span>
    </button>
    <button type="button" role="menuitem" className="av-menu__item is-danger" onClick={close}>
      <Icon name="trash" /> Delete
    </button>
  </>
);

function Menus() {
  // The hook's `trigger` ref belongs on the button and its `panel` ref on the menu, which is in
  // the page only while `open` is true.
  const menu = usePopover();
  // Only the presence of the word counts: `?confirm` opens the dialog on load, and so would
  // `?confirm=0`. `toast` and `drop` work the same way, so each layer can be seen without a click.
  const [confirming, setConfirming] = useState(query.has('confirm'));
  // One string holds both the message and whether there is one: empty means no toast. The button
  // switches between the two, and "Undo" empties it.
  const [toast, setToast] = useState(query.has('toast') ? 'Chat archived' : '');
  const [dropping, setDropping] = useState(query.has('drop'));
  return (
    <>
      <div className="av-row is-wrapping">
        <button ref={menu.trigger} type="button" className="av-btn" aria-haspopup="menu" aria-expanded={menu.open} onClick={menu.toggle}>
          Open menu <Icon name="chev-down" />
        </button>
        <button type="button" className="av-btn" onClick={() => setConfirming(true)}>
          Confirm
        </button>
        <button type="button" className="av-btn" onClick={() => setToast(toast ? '' : 'Chat archived')}>
          Toast
        </button>
        <button type="button" className="av-btn" onClick={() => setDropping(!dropping)}>
          Drop layer
        </button>
      </div>
      {menu.open && (
        <div ref={menu.panel} role="menu" aria-label="Model" className="av-menu">
          <MenuItems close={menu.close} />
        </div>
      )}
      <div role="menu" aria-label="Shown menu" className="av-menu shown-menu">
        <MenuItems />
      </div>
      <ConfirmDialog
        open={confirming}
        title="Delete this chat?"
        message="The conversation is removed from this computer. Files in the project folder stay."
        confirm="Delete"
        danger
        onConfirm={() => setConfirming(false)}
        onCancel={() => setConfirming(false)}
      />
      <Toast message={toast} action="Undo" onAction={() => setToast('')} />
      <DropOverlay visible={dropping} title="Drop files to attach" detail="Documents are read on this computer. Nothing is uploaded until you send." />
    </>
  );
}

function Gallery() {
  // The viewer comes from `ImageViewer`, which `Samples` puts around the whole page; the `!`
  // relies on that.
  const open = useImageViewer()!;
  const items = ['#2b6b5c', '#8f5b00', '#3f78c9'].map((color, index) => {
    // The second picture is 900 wide and 1000 high, the others 1600 by 1000, so moving through the
    // viewer meets both shapes.
    const src = picture(color, index === 1 ? 900 : 1600, 1000);
    // The same address serves as picture and thumbnail, since it is a small drawing held in the
    // address itself. Only the first has a caption, to show the viewer with and without one.
    return {
      file: { id: color, name: `shots/wave-${index + 1}.svg`, url: '', kind: 'image' as const },
      src,
      thumb: src,
      caption: index === 0 ? 'The harbour at low water, drawn from the tide table.' : undefined,
    };
  });
  // A click passes the whole list with the index of the picture, so the viewer can move on to the
  // others. The images have an empty `alt` because the button's label already names them.
  return (
    <div className="av-row">
      {items.map((item, index) => (
        <button key={item.file.id} type="button" aria-label={`View ${item.file.name}`} onClick={() => open(items, index)}>
          <img src={item.src} alt="" width={120} height={75} style={{ objectFit: 'cover', borderRadius: 8 }} />
        </button>
      ))}
    </div>
  );
}

function Streaming() {
  // Counts the starts and is the `key` of `RevealText`: a new number makes React drop the old
  // component and mount a fresh one, so the reveal begins anew. It is also what makes the text
  // live, from the first start on.
  const [run, setRun] = useState(0);
  // The whole answer stands there until somebody starts the stream.
  const [text, setText] = useState(ANSWER);
  const start = () => {
    setRun(run + 1);
    let length = 0;
    // Plays a model that answers in uneven pieces: every 120 ms the text grows by up to 160
    // characters.
    const timer = setInterval(() => {
      length += Math.ceil(Math.random() * 160);
      // Sets the whole text so far, not just the new piece. `slice` stops at the end by itself, so
      // a `length` beyond it gives the full answer.
      setText(ANSWER.slice(0, length));
      // Checked after the text is set, so the last piece is shown before the timer stops.
      if (length >= ANSWER.length) clearInterval(timer);
    }, 120);
  };
  // The cleaning runs on the text as cut so far, at each step, and `draw` turns only the part
  // already revealed into Markdown.
  return (
    <>
      <button type="button" className="av-btn is-small" style={{ justifySelf: 'start' }} onClick={start}>
        <Icon name="play" /> Stream it
      </button>
      <RevealText key={run} text={cleanAssistantText(text)} live={run > 0} draw={(shown) => <Markdown text={shown} />} />
    </>
  );
}

/**
 * `Basics` shows the first question alone, then both in reverse order. `reverse` changes an array
 * in place, so it works on a copy there; without the copy, `QUESTIONS[0]` in the
 * `AnsweredQuestion` after it would be the question about contents, with "A4" as its answer.
 */
const QUESTIONS = [
  {
    question: 'Which paper size should the report use?',
    header: 'Paper',
    options: [
      { label: 'A4', description: 'The usual size outside North America', recommended: true },
      { label: 'Letter', description: 'The usual size in the United States and Canada' },
    ],
  },
  {
    question: 'What should it contain?',
    header: 'Contents',
    multiple: true,
    options: [{ label: 'A summary' }, { label: 'Tide tables' }, { label: 'A map of the harbour' }],
  },
];

function Basics() {
  // Both message bubbles below share these texts.
  const bubble = userBubbleCopy(useUiStrings());
  // The address stands in plain text, to show what the bubble makes of it. Repeated twelve times,
  // the same message serves as the overlong one.
  const message = 'Make a page about tides in the Bay of Fundy. The numbers are at https://example.org/tides.';
  // The first bubble can be edited: a text that contains "fail" gets an error message back, all
  // others null, which stands for success. The swatches need `as object` because React's style
  // type knows no custom properties such as `--swatch`. The names listed by hand there must match
  // the variables in the style sheets, while folder colours and icons come from the library's own
  // lists and grow with them.
  return (
    <>
      <Section title="Controls">
        <Controls />
      </Section>
      <Section title="Menus, dialogs, notices">
        <Menus />
      </Section>
      <Section title="Approvals">
        <ApprovalCard
          request={{ action: 'shell', title: 'Install the chart library', command: 'npm install --save-dev chartist && rm -rf node_modules/.cache' }}
          onReply={log}
        />
        <ApprovalCard
          request={{
            action: 'edit',
            title: 'Change tides.ts',
            files: [{ path: 'src/pages/tides/tides.ts', status: 'modified', additions: 2, deletions: 1, patch: PATCH }],
          }}
          onReply={log}
        />
        <ApprovalCard request={{ action: 'notion_create_page', title: 'Create page with Notion', connector: 'Notion' }} onReply={log} />
      </Section>
      <Section title="Questions">
        <QuestionCard request={{ questions: QUESTIONS.slice(0, 1) }} onAnswer={log} onDismiss={() => log('skip')} />
        <QuestionCard request={{ questions: [...QUESTIONS].reverse() }} onAnswer={log} onDismiss={() => log('skip')} />
        <AnsweredQuestion question={QUESTIONS[0]!} words="A4" />
      </Section>
      <Section title="Messages">
        <UserBubble
          text={message}
          images={[]}
          copy={bubble}
          meta={<span>25 Dec, 10:42</span>}
          onEdit={async (text) => (text.includes('fail') ? 'Your edit was not sent. Try again.' : null)}
        />
        <ReasoningToggle text="The person wants one page. I'll look at the folder first." streaming={false} durationMs={12_000} />
        <ReasoningToggle text="Reading the tide tables" streaming defaultOpen />
        <UserBubble text={`${message}\n`.repeat(12)} images={[picture('#2b6b5c', 800, 500)]} copy={bubble} />
        <Gallery />
      </Section>
      <Section title="Cards">
        <ActionCard
          title="Your monthly allowance is used up"
          message="Top up to go on now, or wait until 1 January."
          primary={{ label: 'Top up', onClick: () => log('top up') }}
          secondary={{ label: 'See plans', onClick: () => log('plans') }}
        />
        <ActionCard
          tone="danger"
          icon="lock"
          title="Your sign-in has expired"
          message="Sign in again to keep working."
          primary={{ label: 'Sign in', onClick: () => log('in') }}
        />
        <ImageChoiceCard
          description="A quiet harbour at low water, early light, seen from the sea wall"
          labels={{
            title: 'A picture for this page',
            describe: 'What it should show',
            search: 'Search photos',
            generate: 'Generate',
            left: '12 generated pictures left this month',
          }}
          onChoose={log}
        />
        <div className="av-card">
          <DiffList
            files={[
              {
                path: 'public/a-rather-long-folder-name/with-another-inside/harbour/index.html',
                status: 'added',
                additions: 120,
                deletions: 0,
                patch: PATCH,
              },
              { path: 'src/tides.ts', status: 'modified', additions: 2, deletions: 1, patch: PATCH },
              { path: 'notes.txt', status: 'deleted', additions: 0, deletions: 14 },
            ]}
            onOpen={log}
          />
        </div>
      </Section>
      <Section title="Answer">
        <Streaming />
      </Section>
      <Section title="Right to left">
        <Markdown text={ARABIC} />
      </Section>
      <Section title="Colours">
        <div className="swatches">
          {['page', 'raised', 'sunken', 'text', 'muted', 'faint', 'line', 'line-strong', 'accent', 'accent-wash', 'good', 'warn', 'danger'].map((name) => (
            <div key={name} style={{ '--swatch': `var(--${name})` } as object}>
              {name}
            </div>
          ))}
          {FOLDER_COLORS.map((name) => (
            <div key={name} style={{ '--swatch': `var(--folder-${name})` } as object}>
              {name}
            </div>
          ))}
        </div>
      </Section>
      <Section title="Icons">
        <div className="icons">
          {ICON_NAMES.map((name) => (
            <span key={name}>
              <Icon name={name} />
              {name}
            </span>
          ))}
        </div>
      </Section>
    </>
  );
}

function Page() {
  // Steps one parameter of the address to its next value. The first of `values` has to be the
  // default used when the parameter is missing, or the first click would seem to do nothing.
  const toggle = (key: string, values: string[]) => {
    // A copy, so the other parameters stay, such as the direction when the theme changes.
    const next = new URLSearchParams(query);
    // Without `theme` in the address, "light" is assumed at index 0, and (0 + 1) % 2 gives "dark";
    // from there (1 + 1) % 2 leads back to "light". A value that is not in the list has index -1
    // and so moves to the first.
    next.set(key, values[(values.indexOf(query.get(key) ?? values[0]!) + 1) % values.length]!);
    // Assigning this loads the page again, which applies the new value at the top of the module
    // and resets all state, such as a stream that is running.
    location.search = next.toString();
  };
  // Only `page=chat` shows the chat views; any other value, or none, shows the basics. The mark
  // appears with and without a label.
  return (
    <main className="samples">
      <header>
        <Mark label="Agent Vantle" />
        <Mark className="samples__mark" />
        <h1 className="av-display av-grow">What shall we make today?</h1>
        <button type="button" className="av-btn is-small" onClick={() => toggle('theme', ['light', 'dark'])}>
          Theme
        </button>
        <button type="button" className="av-btn is-small" onClick={() => toggle('dir', ['ltr', 'rtl'])}>
          Direction
        </button>
        <button type="button" className="av-btn is-small" onClick={() => toggle('size', ['small', 'medium', 'large'])}>
          Text size
        </button>
        <button type="button" className="av-btn is-small" onClick={() => toggle('page', ['basics', 'chat'])}>
          Other views
        </button>
      </header>
      <div className="samples__grid">{query.get('page') === 'chat' ? <ChatSamples Section={Section} /> : <Basics />}</div>
    </main>
  );
}

function Samples() {
  const strings = useUiStrings();
  // Both wrappers have to stand around `Page`: `Gallery` takes its viewer from the inner one, and
  // paths that are clicked inside go to the outer one's handler, which logs them.
  return (
    <PathHandlerContext value={log}>
      <ImageViewer copy={viewerCopy(strings)} host={{ reveal: log, openInPanel: log, downloadAll: log }}>
        <Page />
      </ImageViewer>
    </PathHandlerContext>
  );
}

// Runs as soon as the module loads. The page must already hold an element with the id `root`,
// because `createRoot` throws when it gets null.
createRoot(document.getElementById('root')!).render(<Samples />);
