/** Carries out what the application asks for. */
import { siteOf } from './addresses';
import type { HeldTabs } from './held-tabs';
import type { PageAnswer, PageRequest } from './page/main';
import { Ask, askPage, coverAll, hasSecrets, pause, settled, uncoverAll, viewOf } from './pages';
import type { Answers, Command, Leave, Step } from './protocol';

const WINDOW = { width: 1280, height: 900 };
const WIDEST_PICTURE = 1280;
const DOWNLOAD_STARTS_MS = 15_000;
const DOWNLOAD_ENDS_MS = 300_000;

/**
 * Takes a data URL and gives bare base64, without the "data:" in front. The scale never exceeds 1,
 * so a narrow picture keeps its size: 2560 by 1800 gives 0.5 and becomes 1280 by 900, while 800
 * wide stays 800.
 */
async function smaller(picture: string): Promise<string> {
  const image = await createImageBitmap(await (await fetch(picture)).blob());
  const scale = Math.min(1, WIDEST_PICTURE / image.width);
  const canvas = new OffscreenCanvas(Math.round(image.width * scale), Math.round(image.height * scale));
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.7 })).arrayBuffer());
  let text = '';
  // Spreading hands over each byte as an argument of its own, and engines limit how many a call
  // may have; hence pieces of 8192.
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return btoa(text);
}

/**
 * The browser pictures whichever tab is active in the window, not the one named here, so the tab
 * has to be in front both before and after the capture.
 */
async function pictureOf(tab: number, leave: Leave): Promise<string> {
  const { windowId } = await chrome.tabs.get(tab);
  const inFront = async () => {
    if (!(await chrome.tabs.get(tab)).active) throw new Error('Another tab lies in front of this one, so there is nothing to picture. Read the page instead.');
  };
  await inFront();
  const key = crypto.randomUUID();
  try {
    await coverAll(tab, leave, key);
    await pause(100); // for the frames to hear of each other, and the page to be drawn without what was covered
    const picture = await chrome.tabs.captureVisibleTab(windowId, { format: 'jpeg', quality: 90 });
    // The person may have turned to another tab, or the page to another site, meanwhile: that picture is not for the agent.
    await inFront();
    await coverAll(tab, leave, key);
    return await smaller(picture);
  } finally {
    // Runs after a failure too, so the page doesn't stay covered. An error in uncovering is
    // swallowed, or it would replace the picture or the first error.
    await uncoverAll(tab).catch(() => {}); // a new page is marked by itself
  }
}

export function createCommands(held: HeldTabs) {
  // Passes every answer and error through, except an Ask for a yes that might hold: there mayHold
  // turns false when the tab has secrets.
  async function toPress(tab: number, request: PageRequest): Promise<PageAnswer> {
    try {
      return await askPage(tab, request);
    } catch (error) {
      // Where money may be about to change hands, every press is asked about.
      if (error instanceof Ask && 'yes' in error.needs && error.needs.mayHold) throw new Ask({ ...error.needs, mayHold: !(await hasSecrets(tab)) });
      throw error;
    }
  }

  async function act(tab: number, step: Step, leave: Leave): Promise<{ note?: string }> {
    const { note } = await toPress(tab, { ask: 'step', step, ...leave });
    await settled(tab);
    return { note };
  }

  /** The file that a press or a link brings; browsers tell of it only after the fact. */
  async function download(tab: number, ref: string, leave: Leave): Promise<string> {
    // Asking for the link comes first, so an Ask is thrown before any download has begun. With a
    // link the browser fetches it directly; without one the element is clicked.
    const { link } = await toPress(tab, { ask: 'link', ref, ...leave });
    const mustBeOpen = (address: string) => {
      // Addresses without a site, such as "data:", give null and pass.
      const site = siteOf(address);
      if (site !== null && !leave.sites.includes(site)) throw new Ask({ site });
    };
    let id: number | undefined;
    // Read before the press, which may lead the tab elsewhere: downloads are compared with the
    // site it showed until then.
    const { url: page = '' } = await chrome.tabs.get(tab);
    const note = ({ id: begun, referrer, url }: chrome.downloads.DownloadItem) => {
      // The person may begin a download of their own at the same time.
      if ([siteOf(page), null].includes(siteOf(referrer || url))) id ??= begun;
    };
    // Listening starts before the click, as the download may begin while the step is still
    // settling.
    if (link) mustBeOpen(link);
    else chrome.downloads.onCreated.addListener(note);
    try {
      if (link) id = await chrome.downloads.download({ url: link });
      else await act(tab, { kind: 'click', ref }, leave);
      // Counts only from when the press has settled. After a link the id is already known, and the
      // loop ends at once.
      for (const end = Date.now() + DOWNLOAD_STARTS_MS; id === undefined && Date.now() < end; ) await pause(100);
    } finally {
      chrome.downloads.onCreated.removeListener(note);
    }
    if (id === undefined) throw new Error('No download began.');
    // The pause stands in the loop's own step, so "continue" waits as well.
    for (const end = Date.now() + DOWNLOAD_ENDS_MS; Date.now() < end; await pause(200)) {
      const [item] = await chrome.downloads.search({ id });
      if (!item || item.state === 'interrupted') throw new Error(`The download did not work (${item?.error ?? 'it was cancelled'}).`);
      // Looked at before the state, or a file that waits for the person's decision would keep this
      // polling until the time is up.
      if (!['safe', 'accepted'].includes(item.danger)) throw new Error('The browser asks the person whether to keep this file. Leave it to them.');
      if (item.state !== 'complete') continue;
      try {
        // Where it came from in the end is known only now.
        mustBeOpen(item.finalUrl || item.url);
      } catch (error) {
        // Only a file fetched by its link is deleted again. Either way the Ask goes on to the
        // caller, and no file name is given.
        if (link) await chrome.downloads.removeFile(id);
        throw error;
      }
      return item.filename;
    }
    throw new Error('The download takes longer than five minutes. It goes on in the browser.');
  }

  /** The window that the agent opened for itself, so that the person's own stays as it is. */
  let ownWindow: number | undefined;

  function mustHold(tab: number): void {
    if (!held.has(tab)) throw new Error('The person took this tab back. Stop working in the browser unless they ask you to go on.');
  }

  async function newTab(url: string): Promise<number> {
    // The lookup fails once the person has closed that window; null then leads to a new one, whose
    // id replaces the old.
    const own = ownWindow === undefined ? null : await chrome.windows.get(ownWindow).catch(() => null);
    const opened = own ? await chrome.tabs.create({ windowId: own.id, url }) : await chrome.windows.create({ url, focused: false, ...WINDOW });
    if (own) return opened!.id!;
    ownWindow = opened!.id;
    return (opened as chrome.windows.Window).tabs![0]!.id!;
  }

  // A new tab is created with its address, so only a tab that was given is sent there. Holding
  // comes before settling, so the person sees the mark while the page loads.
  async function open(url: string, tab: number | undefined): Promise<number> {
    if (!/^https?:\/\//i.test(url)) throw new Error('Only web addresses can be opened.');
    if (tab !== undefined) mustHold(tab);
    const used = tab ?? (await newTab(url));
    if (tab !== undefined) await chrome.tabs.update(tab, { url });
    await held.hold(used);
    await settled(used);
    return used;
  }

  return async function carryOut(command: Command): Promise<Answers[keyof Answers]> {
    // "take" is for tabs not held yet, and releasing one that isn't held does nothing, so neither
    // needs the check.
    if ('tab' in command && command.tab !== undefined && command.do !== 'take' && command.do !== 'release') mustHold(command.tab);
    switch (command.do) {
      case 'tabs': {
        const tabs = await chrome.tabs.query({ windowType: 'normal' });
        return tabs.flatMap(({ id, url = '', title = '', incognito }) => (id === undefined || incognito ? [] : [{ tab: id, url, title, held: held.has(id) }]));
      }
      case 'open':
        return { tab: await open(command.url, command.tab) };
      case 'take':
        // Asked before holding: if this throws, the tab stays the person's.
        await askPage(command.tab, { ask: 'leave', ...command });
        await held.hold(command.tab);
        return { tab: command.tab };
      case 'look':
        return viewOf(command.tab, command);
      case 'step': {
        const { tab } = command;
        // Tabs that open from this one during the step are held by themselves, and the last of
        // them becomes the answer's tab: a step in tab 7 that opens tab 9 answers with 9.
        const { value: told, opened } = await held.during(tab, () => act(tab, command.step, command));
        if (opened !== undefined) await settled(opened);
        return { tab: opened ?? tab, ...told };
      }
      case 'back':
        await askPage(command.tab, { ask: 'back', ...command });
        await settled(command.tab);
        return null;
      case 'download':
        return { file: await download(command.tab, command.ref, command) };
      case 'picture':
        return { jpeg: await pictureOf(command.tab, command) };
      case 'release':
        held.release(command.tab);
        return null;
    }
  };
}
