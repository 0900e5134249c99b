// Chooses files, folders, or a place to save.
import { element, type IconName, icon } from './elements';
import { arrange, createFileList } from './file-list';
import type { FileEntry, FileFilter, Listing, PanelHost, PickerSettings, Place } from './notes';
import { createPathBar } from './path-bar';

/**
 * The root already ends in a slash: `/` and `usr` give `/usr`, `/home` and `me` give `/home/me`.
 */
const joined = (folder: string, name: string) => (folder.endsWith('/') ? folder + name : `${folder}/${name}`);
/**
 * For `/usr` the part before the last slash is empty, which stands for the root; the root is its
 * own parent.
 */
const parentOf = (path: string) => path.slice(0, path.lastIndexOf('/')) || '/';
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1) || 'Computer';

const fits = (name: string, filter: FileFilter | undefined) =>
  !filter || filter.extensions.some((extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));

/** A name without an ending gets the one that is asked for. */
function completeName(name: string, filter: FileFilter | undefined): string {
  // Only the first extension of the filter is ever added. With `txt` and `md`, `report` becomes
  // `report.txt`, while `report.md` and even `report.doc` stay as they are.
  const extension = filter?.extensions[0];
  return !extension || extension === '*' || /\.[^.\s]+$/.test(name) ? name : `${name}.${extension}`;
}

/**
 * Every folder change runs through `go`, which replaces `listing` and then redraws; every outcome
 * runs through `finish`, with the chosen paths or with none for a cancel.
 */
export function showPicker(settings: PickerSettings, { request, finish }: PanelHost): void {
  const { kind, files, folders, filters } = settings;
  const saving = kind === 'save';
  // Stands in until the first answer, so that `listing.path` can be used from the beginning.
  let listing: Listing = { path: settings.start, entries: [] };
  let showHidden = settings.showHidden;
  let filter: FileFilter | undefined = filters[0];
  /** Only the last folder that was asked for is shown. */
  let visit = 0;

  const button = (label: string, className: string, onclick: () => void) => element('button', { type: 'button', className, onclick, textContent: label });
  const iconButton = (name: IconName, label: string, onclick: () => void) =>
    element('button', { type: 'button', className: 'iconbtn', title: label, onclick, attributes: { 'aria-label': label } }, icon(name));

  const problem = element('p', { className: 'problem', hidden: true, attributes: { role: 'alert' } });
  const empty = element('p', { className: 'empty', hidden: true });
  const tell = (text: string) => {
    problem.textContent = text;
    problem.hidden = text === '';
  };

  // A folder that can't be chosen can still be entered, because `open` asks only whether it is a
  // folder.
  const selectable = (entry: FileEntry) => (entry.folder ? folders : files && fits(entry.name, filter));
  const list = createFileList({ multiple: settings.multiple, selectable, onSelect: describe, onOpen: open });
  const pathBar = createPathBar({ home: settings.home, onGo: go, onType: goToTyped, complete: (text) => request('complete', text, listing.path) });
  const places = element('nav', { className: 'places', attributes: { 'aria-label': 'Places' } });

  const nameField = element('input', { className: 'input', type: 'text', value: settings.name, spellcheck: false, autocomplete: 'off', id: 'name' });
  const chosen = element('span', { className: 'chosen', attributes: { 'aria-live': 'polite' } });
  const accept = button(settings.buttonLabel, 'btn is-accent', finishChoice);
  const hidden = iconButton('hidden', 'Show hidden files', toggleHidden);
  const kinds = element('select', {
    className: 'input',
    hidden: filters.length < 2,
    attributes: { 'aria-label': 'Kind of file' },
    onchange: () => {
      // The options were appended in the order of `filters`, so the index fits both. The entries
      // are already here and are only drawn anew.
      filter = filters[kinds.selectedIndex];
      draw();
    },
  });
  kinds.append(...filters.map(({ name }) => element('option', { textContent: name })));

  function draw(name?: string) {
    // Folders pass whatever the filter says, or one couldn't walk through them to the files. Names
    // with a leading dot depend on the switch alone.
    const entries = arrange(listing.entries, (entry) => (showHidden || !entry.name.startsWith('.')) && (entry.folder || !files || fits(entry.name, filter)));
    list.show(entries, name);
    empty.hidden = entries.length > 0;
    empty.textContent = !files
      ? 'There are no folders in here.'
      : listing.entries.length > 0
        ? 'There are no files of this kind in here.'
        : 'This folder is empty.';
    hidden.setAttribute('aria-pressed', String(showHidden));
  }

  async function go(path: string, name?: string): Promise<boolean> {
    // Each call takes the next number. If `/a` gets 1 and `/b` gets 2, a late answer for `/a`
    // finds 2 in `visit` and changes nothing.
    const mine = ++visit;
    try {
      const found = await request('list', path);
      // Being overtaken is no failure: a false here would mark a typed path as wrong, or send the
      // start to the home folder.
      if (mine !== visit) return true;
      // Replaced only once the answer is here, so after a failure the old folder stays in view and
      // paths are still built from it.
      listing = found;
      tell('');
      pathBar.show(path);
      for (const place of places.querySelectorAll('button')) place.setAttribute('aria-current', String(place.dataset.path === path));
      draw(name);
      return true;
    } catch (error) {
      if (mine === visit) tell((error as Error).message);
      return false;
    }
  }

  // A file that was typed leads to its folder, with the file's name handed on to be marked. The
  // answer tells the path bar whether to close or to mark its text as invalid.
  async function goToTyped(text: string): Promise<boolean> {
    const found = await request('find', text, listing.path);
    if (found.kind === 'folder') return go(found.path);
    if (found.kind === 'missing') {
      tell(`There is no “${text.trim()}”.`);
      return false;
    }
    return go(found.parent, found.name);
  }

  function toggleHidden() {
    showHidden = !showHidden;
    // The list is built anew, so the first marked name is passed along to keep its place.
    draw(list.selected()[0]?.name);
  }

  function open(entry: FileEntry) {
    if (entry.folder) void go(joined(listing.path, entry.name)).then((opened) => opened && list.element.focus());
    else if (selectable(entry)) finishChoice();
  }

  /** What the button would take: the marked entries, or the open folder itself. */
  function choice(): string[] {
    // In `/home/me` with `a` and `b` marked this gives `/home/me/a` and `/home/me/b`. With nothing
    // marked it gives `/home/me` if folders can be chosen, otherwise an empty list.
    const marked = list.selected().map(({ name }) => joined(listing.path, name));
    return marked.length === 0 && folders ? [listing.path] : marked;
  }

  // Runs after each change of the selection or of the typed name, and keeps the button in step
  // with what `finishChoice` would accept. When saving, a marked file lends its name to the field,
  // while a marked folder leaves it alone.
  function describe() {
    const paths = saving ? [] : choice();
    const [entry] = list.selected();
    if (saving && entry && !entry.folder) nameField.value = entry.name;
    // Two or more paths show as a number, such as `2 items`; a single one shows its last part, and
    // the full paths go into the tooltip.
    chosen.textContent = paths.length > 1 ? `${paths.length} items` : paths[0] === settings.home ? 'Home' : paths[0] ? nameOf(paths[0]) : '';
    chosen.title = paths.join('\n');
    accept.disabled = saving ? nameField.value.trim() === '' : paths.length === 0;
  }

  async function save() {
    const name = nameField.value.trim();
    if (!name) return;
    // The ending is added before the lookup, so the question about replacing concerns the very
    // name that would be written. What was typed may itself lead to another folder, which is why
    // `path` and `parent` come from the answer.
    const { path, parent, kind: found, name: base } = await request('find', completeName(name, filter), listing.path);
    // A name that belongs to a folder is entered instead of saved over, and the dialog stays open.
    if (found === 'folder') return void go(path);
    // The file may be missing because its folder is; only an existing folder makes the path a
    // place to save.
    if ((await request('find', parent, '/')).kind !== 'folder') return tell(`There is no folder “${nameOf(parent)}”.`);
    if (found === 'missing') return finish([path]);
    confirm.querySelector('span')!.textContent = `“${base}” is already there. Replace it?`;
    // Set anew for each question, so the button holds the path that was just looked up and not one
    // from an earlier try.
    replace.onclick = () => finish([path]);
    footer.hidden = true;
    confirm.hidden = false;
    // The focus rests on the harmless answer, so a second Enter doesn't replace the file.
    keep.focus();
  }

  function finishChoice() {
    if (saving) void save().catch((error: Error) => tell(error.message));
    else if (choice().length) finish(choice());
  }

  const replace = button('Replace', 'btn is-danger', () => undefined);
  const keep = button('Keep it', 'btn', stopConfirming);
  const confirm = element(
    'footer',
    { hidden: true, attributes: { role: 'alertdialog', 'aria-label': 'Replace the file?' } },
    element('span', { className: 'chosen' }),
    keep,
    replace,
  );
  function stopConfirming() {
    confirm.hidden = true;
    footer.hidden = false;
    nameField.focus();
  }

  const folderName = element('input', {
    className: 'input',
    type: 'text',
    spellcheck: false,
    autocomplete: 'off',
    attributes: { 'aria-label': 'Name of the new folder' },
  });
  const newFolder = element(
    'form',
    { className: 'new-folder', hidden: true },
    icon('folder'),
    folderName,
    element('button', { type: 'submit', className: 'btn', textContent: 'Create' }),
    button('Cancel', 'btn is-ghost', stopNaming),
  );
  function stopNaming() {
    newFolder.hidden = true;
    tell('');
    list.element.focus();
  }
  function nameFolder() {
    newFolder.hidden = false;
    folderName.value = 'New folder';
    folderName.focus();
    folderName.select();
  }
  newFolder.addEventListener('submit', async (event) => {
    event.preventDefault();
    try {
      // The name in the answer is used from here on, not the text in the field.
      const name = await request('makeFolder', listing.path, folderName.value);
      newFolder.hidden = true;
      // For saving or for picking files, the new folder is entered at once. Where folders are
      // chosen, its parent is shown again with the new one marked, ready to be accepted.
      if (saving || !folders) await go(joined(listing.path, name));
      else await go(listing.path, name);
      list.element.focus();
    } catch (error) {
      // The form stays open with the name selected, so another can be typed right away.
      tell((error as Error).message);
      folderName.focus();
      folderName.select();
    }
  });

  const cancel = () => finish([]);
  const footer = element(
    'footer',
    {},
    element('button', { type: 'button', className: 'btn is-ghost', onclick: nameFolder }, icon('newFolder'), 'New folder'),
    kinds,
    chosen,
    button('Cancel', 'btn', cancel),
    accept,
  );

  const placeButton = ({ icon: name, name: label, path }: Place) => {
    const entry = element('button', { type: 'button', title: path, onclick: () => go(path) }, icon(name), element('span', { textContent: label }));
    // `go` compares this with the path it has shown, to mark the current place.
    entry.dataset.path = path;
    return entry;
  };
  places.append(...settings.places.map(placeButton));
  if (settings.recent.length) places.append(element('h2', { textContent: 'Recent' }), ...settings.recent.map(placeButton));

  document.body.append(
    element(
      'main',
      { className: 'picker' },
      element(
        'header',
        {},
        element('h1', { textContent: settings.title }),
        settings.message && element('p', { className: 'muted', textContent: settings.message }),
        saving && element('label', { className: 'save-name', htmlFor: 'name' }, 'Name', nameField),
        element(
          'div',
          { className: 'bar' },
          iconButton('up', 'Up one folder (Backspace)', () => go(parentOf(listing.path), nameOf(listing.path))),
          pathBar.element,
          hidden,
        ),
      ),
      places,
      element('section', {}, newFolder, problem, list.element, empty),
      footer,
      confirm,
    ),
  );

  nameField.addEventListener('input', describe);
  nameField.addEventListener('keydown', (event) => event.key === 'Enter' && finishChoice());
  document.addEventListener('keydown', (event) => {
    // In a text field, Backspace, the left arrow, `/` and `~` belong to the text.
    const typing = event.target instanceof HTMLInputElement;
    const command = event.ctrlKey || event.metaKey;
    const key = event.key.toLowerCase();
    if (key === 'escape') {
      // Escape closes one layer at a time: first the form for a new folder, then the question
      // about replacing, and only then the picker.
      if (!newFolder.hidden) stopNaming();
      else if (!confirm.hidden) stopConfirming();
      else cancel();
    } else if (command && key === 'enter') finishChoice();
    else if (command && key === 'l') pathBar.type();
    else if (command && key === 'h') toggleHidden();
    else if (command && event.shiftKey && key === 'n') nameFolder();
    else if (event.altKey && key === 'home') void go(settings.home);
    else if ((event.altKey && key === 'arrowup') || (!typing && (key === 'backspace' || (key === 'arrowleft' && !event.altKey)))) {
      // From `/usr/lib` this shows `/usr` with `lib` marked, so one sees where one came from.
      void go(parentOf(listing.path), nameOf(listing.path));
    } else if (!typing && !command && (key === '/' || key === '~')) pathBar.type(key);
    // The open folder itself is meant, or a key came too early: the button says which, and waits for one more.
    else if (event.target === list.element && key === 'enter') accept.focus();
    else return;
    // Reached only by keys that were handled above; the others have returned and keep their usual
    // effect.
    event.preventDefault();
  });

  void go(settings.start, saving ? undefined : settings.name).then(async (shown) => {
    // The folder to start in may be gone or unreadable; the home folder takes its place.
    if (!shown) await go(settings.home);
    if (!saving) return list.element.focus();
    nameField.focus();
    // Selects the name without its ending: for `report.txt` the first 6 characters. For `.profile`
    // the dot is at 0 and for `notes` there is none, so both are selected whole.
    nameField.setSelectionRange(0, Math.max(0, settings.name.lastIndexOf('.')) || settings.name.length);
  });
}
