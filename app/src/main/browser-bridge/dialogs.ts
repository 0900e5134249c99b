/** The questions about the person's browser, and the offer to install its extension. */
import type { BrowserWindow, Dialog, MessageBoxOptions } from 'electron';
import type { LiveExtension } from './bridge';
import type { SiteRule } from './sites';

const TITLE = 'Agent Vantle for Chrome';
const EXTENSIONS_PAGE = 'chrome://extensions';

export interface DialogParts {
  dialog: Pick<Dialog, 'showMessageBox'>;
  getWindow: () => BrowserWindow | null;
  /** Brings the window back when it is hidden, and tells the person who looks elsewhere. */
  callPerson: (question: string) => void;
}

export function createDialogs({ dialog, getWindow, callPerson }: DialogParts) {
  /** The number of the button that the person chose; without a window the last, which allows nothing. */
  async function choose(question: MessageBoxOptions & { buttons: string[]; signal?: AbortSignal }): Promise<number> {
    const window = getWindow();
    const nothing = question.buttons.length - 1;
    if (!window || window.isDestroyed()) return nothing;
    callPerson(question.message);
    const { response } = await dialog.showMessageBox(window, { type: 'question', title: TITLE, cancelId: nothing, noLink: true, ...question });
    return response;
  }
  const ask = async (question: Parameters<typeof choose>[0]) => (await choose(question)) === 0;

  /** What a page says may say anything, in any length. */
  const shown = (text: string, most: number) =>
    text
      .replace(/[\p{C}\s]+/gu, ' ')
      .trim()
      .slice(0, most);

  return {
    promptBrowserApproval: (extension: string) =>
      ask({
        message: 'Allow Agent Vantle for Chrome to see and act in this browser?',
        detail: [
          `The Agent Vantle for Chrome extension (${extension}) is asking to`,
          'connect to this app.',
          '',
          'It lets the agent open pages, read them, click and type in your Chrome --',
          'but only when a task directs it to, and it talks only to Agent Vantle on',
          'this computer. Approve once and this browser reconnects silently from now',
          'on; you can undo this any time from Settings ▸ Browser.',
        ].join('\n'),
        buttons: ['Approve', 'Deny'],
        defaultId: 0,
      }),

    promptSiteChange({ action, host }: { action: SiteRule; host: string }, signal?: AbortSignal) {
      const verb = action === 'allow' ? 'Allow' : action === 'deny' ? 'Block' : 'Remove the rule for';
      return ask({
        message: `${verb} ${host} for browser automation?`,
        detail: [
          `The agent asked to change your site rules for ${host}.`,
          '',
          'Site rules decide where the agent may act in your Chrome. Only you can',
          'change them. Choose Keep unchanged if you did not ask for this.',
        ].join('\n'),
        buttons: [verb, 'Keep unchanged'],
        defaultId: 1,
        signal,
      });
    },

    /** Before a press that may send, buy, book or delete something. */
    async promptPress({ name, site, mayHold }: { name: string; site: string; mayHold: boolean }, signal?: AbortSignal): Promise<'once' | 'site' | null> {
      const again = '“Allow on this site” lets the agent press what is called the same there again in this chat.';
      const buttons = ['Press it', ...(mayHold ? ['Allow on this site'] : []), 'Don’t press'];
      const chosen = await choose({
        message: `Press “${shown(name, 300)}” on ${site}?`,
        detail: `This may send, buy, book or delete something for you, and it may not be possible to undo it.${mayHold ? `\n\n${again}` : ''}`,
        buttons,
        defaultId: buttons.length - 1,
        signal,
      });
      if (chosen === 0) return 'once';
      return mayHold && chosen === 1 ? 'site' : null;
    },

    promptOpen: (address: string, signal?: AbortSignal) =>
      ask({
        message: `Open ${shown(address, 200)}?`,
        detail: 'Going by its address, this page does something as soon as it is opened, such as deleting or confirming.',
        buttons: ['Open it', 'Don’t open'],
        defaultId: 1,
        signal,
      }),
  };
}

export interface Offer {
  connected: boolean;
  extension: LiveExtension | null;
  /** The extension's page in the store; empty as long as it has none. */
  store: string;
  /** Where the extension lies that ships with the application. */
  folder: string;
}

function updateLines({ version, latest, unpacked, outdated }: LiveExtension): string[] {
  if (unpacked) {
    return [
      `A developer copy of the extension (version ${version ?? '?'}) is connected. It never updates itself.`,
      '',
      `1. In Chrome, open ${EXTENSIONS_PAGE} and remove Agent Vantle.`,
      '2. Install it from the Chrome Web Store (button below).',
      '',
    ];
  }
  if (!outdated) return [];
  return [
    `The connected extension is version ${version ?? '?'}; version ${latest} is on the Chrome Web Store.`,
    '',
    `Chrome updates it on its own within a few hours. To update now: open ${EXTENSIONS_PAGE}, turn on Developer mode at the top right, and press Update.`,
    '',
  ];
}

const PURPOSE = 'With the extension, the agent can open pages, read them, click and type in your Chrome -- in your own logged-in tabs.';
const THAT_IS_ALL = [
  'That is all. The extension finds this app on its own -- the first time,',
  'Agent Vantle asks you to approve the browser, and after that it',
  'reconnects silently whenever the app is open. There is no code to type.',
];

export function offerBox({ connected, extension, store, folder }: Offer): MessageBoxOptions {
  const box = { type: 'info' as const, title: TITLE, defaultId: 0, cancelId: 1, noLink: true };
  const message = connected ? 'The Chrome extension is connected.' : 'Add Agent Vantle to Chrome';
  if (store) {
    const detail = [
      ...(extension ? updateLines(extension) : []),
      PURPOSE,
      '',
      '1. Install Agent Vantle for Chrome from the Chrome Web Store:',
      `   ${store}`,
      '',
      ...THAT_IS_ALL,
      '',
      'The store link is on your clipboard.',
    ];
    return { ...box, message, detail: detail.join('\n'), buttons: ['Open the Chrome Web Store', 'Close'] };
  }
  const detail = [
    PURPOSE,
    '',
    `1. In Chrome, open ${EXTENSIONS_PAGE} and turn on Developer mode at the top right.`,
    '2. Press Load unpacked and choose this folder:',
    `   ${folder}`,
    '',
    ...THAT_IS_ALL,
    '',
    'After you have refused or forgotten a browser, press the extension’s button in it to connect again.',
    '',
    'The path of the folder is on your clipboard.',
  ];
  return { ...box, message, detail: detail.join('\n'), buttons: ['Show the folder', 'Close'] };
}
