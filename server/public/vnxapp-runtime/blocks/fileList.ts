/*
 * Lists one folder of the app and lets the user move between folders, select a file and upload
 * another. The handlers change folder or selected, or write a file, and then have reload read the
 * folder again and replace the rows. A selected file reaches the page as state, followed by the
 * event onSelect.
 */
import type { FileEntry } from '../../../shared/records/appBridge.ts';
import { sizeLabel } from '../../../shared/rules/files/fileSize.ts';
import { element, errorBox } from '../element.ts';
import type { Factory } from '../state.ts';
import { parentOf, pathIn } from './filePaths.ts';

/** The files of the app: to look through, to choose one, and to add others. */
export const FileList: Factory = (body, props, { vnx, t, emit, setState }) => {
  let folder = String(props.path || '.');
  let selected: string | null = null;
  let newest = 0;

  const up = element('button', { className: 'vnx-btn ghost small', type: 'button' }, t('up'));
  const place = element('span', { className: 'vnx-muted vnx-file-place' });
  const upload = element('button', { className: 'vnx-btn ghost small', type: 'button' }, t('upload'));
  const chooser = element('input', { type: 'file', hidden: true });
  const list = element('div', { className: 'vnx-file-list' });
  body.classList.add('vnx-files');
  body.append(element('div', { className: 'vnx-file-bar' }, up, place, upload, chooser), list);

  async function reload(): Promise<void> {
    // Listings may arrive out of order: if the first is still under way when the second is asked
    // for, newest is 2, and the late answer to 1 is thrown away.
    const asked = ++newest;
    place.textContent = folder;
    place.title = folder;
    // An error becomes the only row, so a late failure is dropped just like a late listing.
    const rows = await readRows(folder).catch(error => [errorBox(error.message)]);
    // The user may be elsewhere by now.
    if (asked === newest) list.replaceChildren(...rows);
  }

  async function readRows(path: string): Promise<HTMLElement[]> {
    const entries = await vnx.fs.list(path);
    if (entries.length === 0)
      return [element('div', { className: 'vnx-muted vnx-file-empty' }, t('emptyDir'))];
    // Folders come first: if only b is one, 1 - 0 puts it ahead of a; for two of a kind the
    // difference is 0 and the names decide.
    return entries
      .sort((a, b) => Number(b.type === 'dir') - Number(a.type === 'dir') || a.name.localeCompare(b.name))
      .map(row);
  }

  function row({ name, type, size }: FileEntry): HTMLElement {
    // If folder has changed since the listing was asked for, this path is wrong, but a newer
    // reload is then under way and these rows are never shown.
    const path = pathIn(folder, name);
    const isFolder = type === 'dir';
    const button = element(
      'button',
      { className: 'vnx-file', type: 'button', title: name },
      element('span', { ariaHidden: 'true' }, isFolder ? '📁' : '📄'),
      element('span', { className: 'vnx-file-name' }, name),
    );
    if (path === selected) button.classList.add('selected');
    if (typeof size === 'number') button.append(element('span', { className: 'vnx-muted' }, sizeLabel(size)));
    button.addEventListener('click', () => {
      if (isFolder) folder = path;
      else {
        selected = path;
        // The state is set before the event, so that what the page does at onSelect can already
        // use the new selection.
        setState({ selected });
        emit('onSelect');
      }
      // Needed for a file too, since the mark of the selected row is only set when rows are built.
      void reload();
    });
    return button;
  }

  up.addEventListener('click', () => {
    folder = parentOf(folder);
    void reload();
  });
  upload.addEventListener('click', () => chooser.click());
  chooser.addEventListener('change', async () => {
    const [file] = chooser.files ?? [];
    // Without this, choosing the same file again would fire no change event. The File taken out
    // before stays usable.
    chooser.value = '';
    if (!file) return;
    body.querySelector(':scope > .vnx-error-box')?.remove();
    upload.disabled = true;
    try {
      await vnx.fs.writeFile(pathIn(folder, file.name), file);
      await reload();
    } catch (error) {
      // Stands outside the list, so that a reload doesn't sweep it away; the next upload removes
      // it.
      list.before(errorBox((error as Error).message));
    }
    upload.disabled = false;
  });
  void reload();
  return { update() {} };
};
