/** The page of the docked preview: a file with its actions, or the controls around a web page that the application lays over the main area. */
import type { PreviewApi, PreviewSelection, PreviewWebState, RenderPayload } from '@agent-vantle/contract';
import { draw } from './draw';

declare const avPreview: PreviewApi;

const find = <T extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as T;
const [name, meta, content, picked, feedbackStatus] = ['name', 'meta', 'content', 'picked', 'feedback-status'].map((id) => find(id)) as [
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
  HTMLElement,
];
const comment = find<HTMLTextAreaElement>('comment');
const attach = find<HTMLButtonElement>('attach');
const inspect = find<HTMLButtonElement>('inspect');

const dark = matchMedia('(prefers-color-scheme: dark)');
/**
 * Called once by hand as well, because the change event tells only of later changes.
 */
const followTheme = () => {
  document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light';
};
dark.addEventListener('change', followTheme);
followTheme();

const STATUS = { loading: 'Loading preview', error: 'Preview could not load', ready: 'Responsive web preview' };
const NOTHING_PICKED = 'Select an element to describe a change.';

/**
 * What is shown now. The file serves the file actions, and documentId is set only for a web page;
 * answers that arrive late are compared with it.
 */
let file: string | null = null;
let documentId: string | null = null;
let selection: PreviewSelection | null = null;

/**
 * Steps are 1024: 1000 gives "1000 B", 1536 gives "2 KB" and 5242880 gives "5.0 MB". A missing or
 * infinite size gives an empty text.
 */
function humanSize(size: unknown): string {
  if (typeof size !== 'number' || !Number.isFinite(size)) return '';
  if (size < 1024) return `${size} B`;
  return size < 1024 * 1024 ? `${Math.round(size / 1024)} KB` : `${(size / 1024 / 1024).toFixed(1)} MB`;
}

/**
 * Media that is merely taken out of the page can go on playing. Dropping the source and calling
 * load also lets go of what was being fetched.
 */
function quiet(): void {
  for (const media of content.querySelectorAll<HTMLMediaElement>('video,audio')) {
    media.pause();
    media.removeAttribute('src');
    media.load();
  }
}

/**
 * Tells the main process where the web page has to lie, measured from the content area. For files
 * there is nothing to lay over it, so nothing is sent.
 */
function reportBounds(): void {
  if (!documentId) return;
  const { x, y, width, height } = content.getBoundingClientRect();
  void avPreview.webBounds({ x, y, width, height });
}

function showSelection(next: PreviewSelection | null): void {
  selection = next;
  picked.textContent = next ? `${next.tag}: ${next.text || next.selector}` : NOTHING_PICKED;
  attach.disabled = !next;
}

/**
 * Drops a state that belongs to another document, such as one still on its way when the next
 * preview opened. While loading or after an error the selection is cleared, so feedback can't be
 * attached to an element that is gone.
 */
function apply(state: PreviewWebState | null): void {
  if (!state || !documentId || state.documentId !== documentId) return;
  showSelection(state.status === 'ready' ? state.selection : null);
  meta.textContent = STATUS[state.status];
}

/**
 * Replaces everything that belonged to the previous payload. The old media is silenced first,
 * while it can still be found in the content area, and documentId is set before the controls and
 * the bounds that depend on it.
 */
function render(payload: RenderPayload): void {
  quiet();
  file = payload.file ?? null;
  documentId = payload.kind === 'web' ? (payload.documentId ?? null) : null;
  name.textContent = payload.name || 'Preview';
  meta.textContent = humanSize(payload.size);
  showSelection(null);
  inspect.setAttribute('aria-pressed', 'false');
  find('web-controls').hidden = !documentId;
  find('feedback').hidden = !documentId;
  find('file-actions').hidden = !file;
  feedbackStatus.textContent = '';
  comment.value = '';
  content.replaceChildren(...draw(payload));
  content.scrollTop = 0;
  if (!documentId) return;
  // By the next frame the controls have been shown or hidden and the content replaced, so the
  // measured box is the new one.
  requestAnimationFrame(reportBounds);
  // The state is asked for as well as listened to, so one that was reached before this render is
  // not missed.
  void avPreview.webState().then(apply);
}

/**
 * An answer with neither ok nor an error leaves the line below the name as it was. The button is
 * enabled again in every case.
 */
async function save(button: HTMLButtonElement, saveAs: boolean): Promise<void> {
  if (!file) return;
  button.disabled = true;
  try {
    const answer = await avPreview.download(file, undefined, saveAs);
    if (answer.ok) meta.textContent = `Saved to ${answer.file ?? 'your selected folder'}`;
    else if (answer.error) meta.textContent = answer.error;
  } catch {
    meta.textContent = 'Could not save this artifact. Try again.';
  } finally {
    button.disabled = false;
  }
}

/**
 * Remembers which document the comment is about, since another may be rendered during the wait.
 * The answer is then dropped, so it can't write a status or clear a comment that belongs to the
 * new one. After a failure the comment stays for another try.
 */
async function attachFeedback(): Promise<void> {
  const about = documentId;
  if (!about) return;
  attach.disabled = true;
  try {
    const answer = await avPreview.feedback({ documentId: about, comment: comment.value });
    if (about !== documentId) return;
    feedbackStatus.textContent = answer.ok ? 'Added to your draft. Review it, then send.' : (answer.error ?? 'Could not attach feedback.');
    if (answer.ok) comment.value = '';
  } catch {
    if (about === documentId) feedbackStatus.textContent = 'Could not attach feedback.';
  } finally {
    // The selection may have changed during the wait, so the button follows the present one.
    attach.disabled = !selection;
  }
}

const onClick = (id: string, handler: (button: HTMLButtonElement) => unknown) =>
  find<HTMLButtonElement>(id).addEventListener('click', () => void handler(find(id)));

onClick('close', () => {
  quiet();
  return avPreview.close();
});
onClick('download', (button) => save(button, false));
onClick('save-as', (button) => save(button, true));
onClick('open', () => file && avPreview.openExternal(file));
onClick('folder', () => file && avPreview.reveal(file));
// The aria-pressed attribute is itself the record of the mode: it is read, turned round and
// written before the page is told. Each render sets it back to false.
onClick('inspect', () => {
  const on = inspect.getAttribute('aria-pressed') !== 'true';
  inspect.setAttribute('aria-pressed', String(on));
  return avPreview.webAction('inspect', on);
});
onClick('refresh', () => avPreview.webAction('reload'));
onClick('attach', attachFeedback);
// The width buttons act as one group in which only the last one clicked is pressed. A button with
// an empty data-width sends null instead of a number.
for (const button of document.querySelectorAll<HTMLButtonElement>('[data-width]')) {
  button.addEventListener('click', () => {
    for (const other of document.querySelectorAll('[data-width]')) other.setAttribute('aria-pressed', String(other === button));
    void avPreview.webAction('viewport', button.dataset.width ? Number(button.dataset.width) : null);
  });
}
// The observer notices changes in the size of the content area, also those that happen while the
// window keeps its size.
new ResizeObserver(reportBounds).observe(content);
addEventListener('resize', reportBounds);
avPreview.onRender(render);
avPreview.onWebState(apply);
