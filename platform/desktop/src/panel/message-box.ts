// A question with its answers as buttons.
import { element, icon } from './elements';
import type { MessageSettings, PanelHost } from './notes';

export function showMessage(
  { kind, message, detail, buttons, defaultId, cancelId, checkboxLabel, checkboxChecked }: MessageSettings,
  { finish, resize }: PanelHost,
): void {
  // Made even when there is no label and it isn't shown, so that an answer can always read its
  // state; it then reports the initial value.
  const box = element('input', { type: 'checkbox', checked: checkboxChecked });
  const answer = (response: number) => finish({ response, checkboxChecked: box.checked });
  // The index is the response, so it follows the order of `buttons`, although the footer shows
  // them reversed: of three, the first stands last and still answers 0.
  const answers = buttons.map((label, index) =>
    element('button', { type: 'button', className: index === defaultId ? 'btn is-accent' : 'btn', textContent: label, onclick: () => answer(index) }),
  );
  const main = element(
    'main',
    { className: `message is-${kind}`, attributes: { role: 'alertdialog', 'aria-labelledby': 'message', 'aria-describedby': 'detail' } },
    kind !== 'none' && icon(kind),
    element(
      'div',
      {},
      element('h1', { id: 'message', textContent: message }),
      element('p', { id: 'detail', className: 'muted', textContent: detail }),
      checkboxLabel !== '' && element('label', { className: 'check' }, box, checkboxLabel),
    ),
    // The answer that goes on stands last, where the eye ends.
    element('footer', {}, ...[...answers].reverse()),
  );
  document.body.append(main);
  // Listens on the document, so Escape answers with `cancelId` wherever the focus is.
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    answer(cancelId);
  });
  // A `defaultId` outside the list falls back to the first button; with no buttons nothing is
  // focused.
  (answers[defaultId] ?? answers[0])?.focus();
  // The height is measured once the fonts have loaded, because a different font can break the
  // lines elsewhere.
  void document.fonts.ready.then(() => resize(main.offsetHeight));
}
