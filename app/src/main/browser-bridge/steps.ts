/** The agent's steps in the person's browser. Each chat has tabs of its own; what a step may touch is settled before it is taken. */
import { setTimeout as wait } from 'node:timers/promises';
import { actsWhenOpened } from '../../../browser-extension/src/addresses';
import type { Answers, Command, Leave, Step, View } from '../../../browser-extension/src/protocol';
import { siteOf } from '../vantle/host/approval/places';
import type { Bridge } from './bridge';
import type { Infer } from './infer';
import { changesText, excerpt, linesWith, pageText } from './page-text';
import type { SiteRule, Sites } from './sites';

export interface StepParts {
  bridge: Pick<Bridge, 'ask' | 'isConnected' | 'isApproved' | 'isTooOld'>;
  sites: Sites;
  /** "site": what is called the same on this site may then be pressed again; only where that may be offered. */
  confirmPress(press: { name: string; site: string; mayHold: boolean }, signal: AbortSignal): Promise<'once' | 'site' | null>;
  confirmOpen(address: string, signal: AbortSignal): Promise<boolean>;
  /** A yes never holds for longer than the press. */
  isReadOnly(): boolean;
  /**
   * With null, a search on a long page goes by its words alone.
   */
  infer: Infer | null;
}

export interface StepAnswer {
  text: string;
  /** Base64 text of a JPEG. */
  picture?: string;
  /** What the browser has downloaded; the tool server takes it into the project. */
  file?: string;
}

interface Chat {
  tab?: number;
  /** It had a tab, and the person took that back or closed it. */
  lost?: boolean;
  /**
   * The page as this chat last read it, and what the next answer is compared with. It is emptied
   * when the chat takes or opens a tab, so that the page is then told whole.
   */
  seen?: View;
  /** What the person lets this chat press again, with its site. */
  free?: Set<string>;
}

type Asked = Record<string, unknown>;
/** Commands that touch a page, and what they say beside their limits. */
type Touch = Extract<Command, Leave>['do'];
/**
 * Leaves out the fields of `Leave`, because `touch` alone fills them in.
 */
type Told<D extends Touch> = { do: D } & Omit<Extract<Command, { do: D }>, 'do' | keyof Leave>;

const LOOK_MS = 700;
const MOST_CHATS = 100;
/**
 * Below this a search gets the page itself, which then fits whole into one answer of `pageText`.
 */
const LONG_PAGE = 12_000;

const NO_BROWSER =
  'No browser is connected. The person connects theirs once: Settings, Browser, "Install extension"; afterwards it connects by itself while both are open. Tell them so, and go on without the browser.';
const ASLEEP = "The person's browser is not connected at the moment. They have to open it; it then connects by itself within half a minute.";
const TOO_OLD =
  "The extension in the person's browser is older than this application. Ask them to restart the browser, or to reload the extension at chrome://extensions, and go on without the browser until then.";

export function createSteps({ bridge, sites, confirmPress, confirmOpen, isReadOnly, infer }: StepParts) {
  const chats = new Map<string, Chat>();
  /** Tabs that the agent opened itself: only there may it go to another address. */
  const own = new Set<number>();

  // Taking the entry out and putting it back moves it to the end of the map, so the first key is
  // the chat that has gone unused longest. The 101st chat pushes that one out, and with it its tab
  // and its held presses.
  function chatOf(id: string): Chat {
    const chat = chats.get(id) ?? {};
    chats.delete(id);
    chats.set(id, chat);
    if (chats.size > MOST_CHATS) chats.delete(chats.keys().next().value!);
    return chat;
  }

  // For commands that carry no leave; there is nothing to ask the person here, so a demand for
  // leave counts as a refusal.
  async function ask<C extends Command>(command: C, signal: AbortSignal): Promise<Answers[C['do']]> {
    const answer = await bridge.ask(command, signal);
    if ('needs' in answer) throw new Error('The browser refused this step.');
    return answer.value;
  }

  /** Asks the person for what the browser says is needed, and then has it done. */
  async function touch<D extends Touch>(command: Told<D>, chat: Chat, signal: AbortSignal): Promise<Answers[D]> {
    let agreed: Pick<Leave, 'agreed' | 'about'> = {};
    let site = siteOf(chat.seen?.url);
    // Each round sends the same command with the leave gathered so far. The browser answers with a
    // value, which ends the loop, or names a site or a press that is still needed; a no from the
    // person throws. One command may so pass through several questions.
    for (;;) {
      // The allowed sites are read anew each round, so one that was just entered counts at once.
      const answer = await bridge.ask({ ...command, sites: sites.allowed(), ...agreed } as unknown as Command, signal);
      if ('value' in answer) return answer.value as Answers[D];
      if ('site' in answer.needs) {
        ({ site } = answer.needs);
        await sites.enter(site, signal);
        // A yes was given for a press on the site before; it must not carry over to another one.
        agreed = {};
      } else {
        const { yes, about } = answer.needs;
        // In read-only mode this is false, so a press held from earlier is not used and the person
        // is asked again.
        const mayHold = answer.needs.mayHold && !isReadOnly();
        const press = `${site} ${yes}`;
        const confirmed = mayHold && chat.free?.has(press) ? 'once' : await confirmPress({ name: about ? `${yes}: ${about}` : yes, site, mayHold }, signal);
        // The question may have been open for long: a yes that comes after the step was called off
        // must not press anything.
        signal.throwIfAborted();
        if (!confirmed) throw new Error(`The person did not want "${yes}" to be pressed. Nothing was done. Leave it to them, and tell them how far you came.`);
        if (confirmed === 'site') chat.free = new Set(chat.free).add(press);
        agreed = { agreed: yes, about };
      }
    }
  }

  // `lost` is looked at first, because `released` also empties `tab`; the other way round the
  // agent would be told to open a page instead of to stop.
  function tabOf(chat: Chat): number {
    if (chat.lost) throw new Error('The person took your tab back. Stop working in the browser unless they ask you to go on.');
    if (chat.tab === undefined) throw new Error('You have no tab yet. Open a page with browser_open.');
    return chat.tab;
  }

  const look = (chat: Chat, signal: AbortSignal): Promise<View> => touch({ do: 'look', tab: tabOf(chat) }, chat, signal);

  /** Looks at the page again, and tells what is different. */
  async function changes(chat: Chat, signal: AbortSignal): Promise<string> {
    // Kept before `look` replaces it, or there would be nothing to compare with.
    const before = chat.seen;
    chat.seen = await look(chat, signal);
    return changesText(before, chat.seen);
  }

  async function step(chat: Chat, wanted: Step, signal: AbortSignal): Promise<StepAnswer> {
    const { tab, note } = await touch({ do: 'step', tab: tabOf(chat), step: wanted }, chat, signal);
    // A step can end in another tab, which then counts as opened by the agent. The chat has to
    // move there before `changes` looks; as the tab differs from the one seen, the answer is the
    // whole page.
    if (tab !== chat.tab) own.add(tab);
    chat.tab = tab;
    return { text: [note, await changes(chat, signal)].filter(Boolean).join('\n') };
  }

  async function read(chat: Chat, { from, find }: Asked, signal: AbortSignal): Promise<StepAnswer> {
    const view = await look(chat, signal);
    chat.seen = view;
    if (typeof find !== 'string' || view.lines.join('\n').length < LONG_PAGE) return { text: pageText(view, Number(from) || 1) };
    // Only null falls back to the words. A model that answers "0" gives position -1, which is
    // dropped, and the empty list stands as "nothing found".
    const found = (await infer?.(find, view.lines)) ?? linesWith(view.lines, find);
    signal.throwIfAborted();
    return { text: found.length > 0 ? excerpt(view, found) : `Nothing on the page is like that. It has ${view.lines.length} lines: browser_read shows them.` };
  }

  async function tabs(chat: Chat, { site }: Asked, signal: AbortSignal): Promise<StepAnswer> {
    const wanted = typeof site === 'string' && site ? siteOf(site.includes('://') ? site : `https://${site}`) : '';
    if (wanted) await sites.enter(wanted, signal);
    // Pages other than web pages are neither shown nor counted among the rest.
    const open = (await ask({ do: 'tabs' }, signal)).filter(({ url }) => /^https?:/.test(url));
    // Which other sites the person has open is their business.
    const shown = open.filter(({ url, tab }) => tab === chat.tab || (wanted ? siteOf(url) === wanted : sites.isAllowed(url)));
    const rows = shown.map(({ tab, url, title }) => `${tab}${tab === chat.tab ? ' (yours)' : ''}: ${title.slice(0, 120)} ${url.slice(0, 300)}`);
    const rest = open.length - shown.length;
    return {
      text: [...rows, rest > 0 && `${rest} more on sites that are not open to you. Name a site to ask for it.`].filter(Boolean).join('\n') || 'No tab is open.',
    };
  }

  async function open(chat: Chat, { url, tab, new_tab }: Asked, signal: AbortSignal): Promise<StepAnswer> {
    if (typeof tab === 'number') {
      if ([...chats.values()].some((other) => other !== chat && other.tab === tab)) throw new Error('Another chat works in this tab.');
      // Goes through `touch`, so the browser can demand leave for the tab's site. The chat changes
      // only afterwards: after a refusal it keeps the tab it had.
      await touch({ do: 'take', tab }, chat, signal);
      Object.assign(chat, { tab, seen: undefined, lost: false });
    } else {
      const address = String(url ?? '');
      if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol))
        throw new Error('Give a whole web address, with https://, or the number of a tab.');
      // The site comes first, then the address itself if opening it would already do something;
      // nothing is opened before both are settled.
      await sites.enter(siteOf(address), signal);
      if (actsWhenOpened(address) && !(await confirmOpen(address, signal))) throw new Error('The person did not want this address to be opened.');
      signal.throwIfAborted();
      // The chat's tab is used again only if the agent opened it and the browser still reports it
      // as held; otherwise the address gets a new tab.
      const again =
        new_tab !== true && chat.tab !== undefined && own.has(chat.tab) && (await ask({ do: 'tabs' }, signal)).some((one) => one.tab === chat.tab && one.held);
      const opened = await ask({ do: 'open', url: address, ...(again && { tab: chat.tab }) }, signal);
      own.add(opened.tab);
      Object.assign(chat, { tab: opened.tab, seen: undefined, lost: false });
    }
    return read(chat, {}, signal);
  }

  async function waitFor(chat: Chat, { text, gone, seconds }: Asked, signal: AbortSignal): Promise<StepAnswer> {
    // Missing, zero or unreadable seconds become 10, and 300 become 60. The loop looks at least
    // once, however short the time.
    const end = Date.now() + Math.min(60, Number(seconds) || 10) * 1000;
    const has = (view: View, words: unknown) => view.lines.some((line) => line.toLowerCase().includes(String(words).toLowerCase()));
    const before = chat.seen;
    // With neither text asked for, this is a plain pause: it counts as fulfilled from the start,
    // and the loop runs until the time is up.
    let came = !text && !gone;
    do {
      await wait(LOOK_MS, undefined, { signal });
      chat.seen = await look(chat, signal);
      // Where both are given, one and the same look has to show `text` and lack `gone`.
      came ||= (!text || has(chat.seen, text)) && (!gone || !has(chat.seen, gone));
    } while (Date.now() < end && (!came || (!text && !gone)));
    return { text: `${came ? '' : 'It did not happen. '}${changesText(before, chat.seen)}` };
  }

  async function rule({ site, rule: wanted }: Asked, signal: AbortSignal): Promise<StepAnswer> {
    const host = siteOf(String(site).includes('://') ? site : `https://${site}`);
    if (!host) throw new Error('Give the name of a site, such as shop.example.');
    // Any other word falls back to "remove", which drops both the grant and the block, so that
    // `enter` asks the next time.
    const rules: Record<string, SiteRule> = { allow: 'allow', block: 'deny', ask: 'remove' };
    const changed = await sites.change(host, rules[String(wanted)] ?? 'remove', signal);
    return { text: changed ? `Done: ${host}, ${wanted}.` : 'The person kept the rule as it was.' };
  }

  const needed = (value: unknown) => String(value ?? '');

  return {
    // Each chat in this tab is marked, and its steps fail in `tabOf` until `open` succeeds and
    // clears the mark.
    released(tab: number): void {
      own.delete(tab);
      for (const chat of chats.values()) if (chat.tab === tab) Object.assign(chat, { tab: undefined, seen: undefined, lost: true });
    },

    async run(tool: string, chatId: string, asked: Asked, signal: AbortSignal): Promise<StepAnswer> {
      // Checked before `chatOf`, so a call without a usable browser neither adds a chat nor pushes
      // one out.
      if (!bridge.isConnected()) throw new Error(bridge.isApproved() ? ASLEEP : NO_BROWSER);
      if (bridge.isTooOld()) throw new Error(TOO_OLD);
      const chat = chatOf(chatId);
      const ref = needed(asked.ref);
      // Only a real `true` counts; the text "true" does not.
      const final = asked.final === true;
      switch (tool) {
        case 'browser_tabs':
          return tabs(chat, asked, signal);
        case 'browser_open':
          return open(chat, asked, signal);
        case 'browser_read':
          return read(chat, asked, signal);
        case 'browser_click':
          return step(chat, { kind: 'click', ref, final }, signal);
        case 'browser_type':
          return step(chat, { kind: 'type', ref, text: needed(asked.text), enter: asked.enter === true, final }, signal);
        case 'browser_choose':
          return step(chat, { kind: 'choose', ref, option: needed(asked.option), final }, signal);
        case 'browser_scroll':
          // An empty `ref` is left out altogether instead of being sent as an empty name.
          return step(chat, { kind: 'scroll', to: asked.to as 'down', ...(ref && { ref }) }, signal);
        case 'browser_wait':
          return waitFor(chat, asked, signal);
        case 'browser_rule':
          return rule(asked, signal);
        case 'browser_back': {
          await touch({ do: 'back', tab: tabOf(chat) }, chat, signal);
          // Going back to another address gives the whole page; from /a#x to /a the address counts
          // as the same, and only changed lines are told.
          return { text: await changes(chat, signal) };
        }
        case 'browser_picture': {
          const { jpeg } = await touch({ do: 'picture', tab: tabOf(chat) }, chat, signal);
          return { text: 'The tab as the person sees it.', picture: jpeg };
        }
        case 'browser_download': {
          const { file } = await touch({ do: 'download', tab: tabOf(chat), ref }, chat, signal);
          return { text: '', file };
        }
        default:
          throw new Error('There is no such tool.');
      }
    },
  };
}
