/** The tabs that the agent has, and how the person sees that it has them. */

const GROUP = 'Agent Vantle';
const COLOR = '#2b6b5c';

export type HeldTabs = ReturnType<typeof createHeldTabs>;

export function createHeldTabs({ onMark, onRelease }: { onMark(tab: number, shown: boolean): void; onRelease(tab: number): void }) {
  const held = new Set<number>();
  /** Tabs in which a step is under way: what opens from them then belongs to the agent. */
  const working = new Map<number, number[]>();

  async function showInStrip(tab: number): Promise<void> {
    const { windowId } = await chrome.tabs.get(tab);
    const [group] = await chrome.tabGroups.query({ windowId, title: GROUP });
    const groupId = await chrome.tabs.group(group ? { tabIds: tab, groupId: group.id } : { tabIds: tab, createProperties: { windowId } });
    if (!group) await chrome.tabGroups.update(groupId, { title: GROUP, color: 'green' });
    await chrome.action.setBadgeBackgroundColor({ tabId: tab, color: COLOR });
    await chrome.action.setBadgeText({ tabId: tab, text: 'on' });
    await chrome.action.setTitle({ tabId: tab, title: 'Take this tab back from Agent Vantle' });
  }

  async function hold(tab: number): Promise<void> {
    held.add(tab);
    // A tab that is being dragged can't be grouped; the frame in its page still marks it.
    await showInStrip(tab).catch(() => {});
    onMark(tab, true);
  }

  function release(tab: number): void {
    if (!held.delete(tab)) return;
    onMark(tab, false);
    onRelease(tab);
    const quietly = () => {}; // the tab may just have been closed
    chrome.tabs.ungroup(tab).catch(quietly);
    chrome.action.setBadgeText({ tabId: tab, text: '' }).catch(quietly);
    chrome.action.setTitle({ tabId: tab, title: '' }).catch(quietly);
  }

  chrome.tabs.onCreated.addListener(({ id, openerTabId = -1 }) => {
    const opened = working.get(openerTabId);
    if (!opened || id === undefined) return;
    opened.push(id);
    void hold(id);
  });
  chrome.tabs.onUpdated.addListener((tab, { status }) => {
    if (status === 'complete' && held.has(tab)) onMark(tab, true);
  });
  chrome.tabs.onRemoved.addListener((tab) => {
    if (held.delete(tab)) onRelease(tab);
  });

  return {
    hold,
    release,
    has: (tab: number) => held.has(tab),
    releaseAll: () => [...held].forEach(release),
    /** Gives the tab that the step opened, if it opened one. */
    async during<T>(tab: number, work: () => Promise<T>): Promise<{ value: T; opened: number | undefined }> {
      const opened: number[] = [];
      working.set(tab, opened);
      try {
        const value = await work();
        return { value, opened: opened.at(-1) };
      } finally {
        working.delete(tab);
      }
    },
  };
}
