import { t } from '../../../i18n/index.ts';
import type { MailActionInput, MailActionType, MailPlace } from '../../../shared/records/mail.ts';
import { HopelessAction } from '../actions/failures.ts';
import type { FolderRow } from '../database/rows.ts';

export type TransferType = Exclude<MailActionType, 'read' | 'star'>;

/** Where a message lies, and where the user has put it if the server doesn't know of that yet. */
export interface StoredPlace {
  message_id: string;
  folder_id: string;
  moved_to: string | null;
}

/** What moving, archiving or deleting means for each copy of some messages. */
export interface Transfer {
  destination?: FolderRow;
  moves: MailPlace[];
  /** Those that lie in the trash already. */
  destroys: MailPlace[];
}

type Action = Pick<MailActionInput, 'folderId' | 'destinationFolderId'> & { type: TransferType };

/** Whatever can't work is refused here, before anything is changed. */
export function planTransfer(action: Action, places: StoredPlace[], folders: FolderRow[]): Transfer {
  const { type, folderId } = action;
  if (places.length === 0) throw new HopelessAction(t('mail.action.notLocal'));
  const useOf = new Map(folders.map(({ id, special_use: use }) => [id, use]));
  const shownIn = ({ moved_to: movedTo, folder_id: folder }: StoredPlace) => movedTo ?? folder;
  // A folder of all mail is no second place to take a message from.
  const sources = places.filter(place =>
    folderId ? shownIn(place) === folderId : useOf.get(shownIn(place)) !== '\\All',
  );
  if (sources.length === 0) throw new HopelessAction(t('mail.action.notInSource'));

  const destination = destinationOf(action, folders);
  const isForGood = (place: StoredPlace) => type === 'delete' && useOf.get(shownIn(place)) === '\\Trash';
  const moved = sources.filter(place => !isForGood(place));
  if (moved.length > 0 && !destination) {
    throw new HopelessAction(t(type === 'delete' ? 'mail.action.noTrash' : 'mail.action.noDestination'));
  }
  // What is thrown away now and lies in the trash as well stays there: nobody could tell the copies apart.
  const kept = new Set(moved.map(place => place.message_id));
  const destroyed = sources.filter(place => isForGood(place) && !kept.has(place.message_id));
  return { destination, moves: moved.flatMap(placesOf), destroys: destroyed.flatMap(placesOf) };
}

/** Where a copy is on the server, and where it will be if an earlier action gets there first. */
function placesOf({ message_id: id, folder_id: folder, moved_to: movedTo }: StoredPlace): MailPlace[] {
  return [folder, movedTo].flatMap((place): MailPlace[] => (place ? [[id, place]] : []));
}

export function destinationOf(
  { type, destinationFolderId }: Action,
  folders: FolderRow[],
): FolderRow | undefined {
  const find = (use: string) => folders.find(folder => folder.special_use === use);
  switch (type) {
    case 'move':
      return folders.find(({ id }) => id === destinationFolderId);
    case 'archive':
      return find('\\All') ?? find('\\Archive');
    case 'delete':
      return find('\\Trash');
  }
}
