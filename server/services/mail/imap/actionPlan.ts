import { t } from '../../../i18n/index.ts';
import type { MailActionType, MailOperationPayload } from '../../../shared/records/mail.ts';
import type { FolderRow } from '../database/rows.ts';
import { HopelessAction } from '../hopelessAction.ts';
import type { FolderCopies } from './copies.ts';

/** What is to be done to the copies in one folder. */
export type Step = FolderCopies &
  (
    | { do: 'mark'; flag: '\\Seen' | '\\Flagged'; isSet: boolean }
    | { do: 'move'; destination: string }
    | { do: 'destroy' }
  );

interface Action extends MailOperationPayload {
  type: MailActionType;
  /** It was begun before, and nobody knows how far it got. */
  isRepeated: boolean;
}

/** What the server has to do for an action. Whatever can't work is refused here, before anything is changed. */
export function planAction(action: Action, copies: FolderCopies[], folders: FolderRow[]): Step[] {
  const { type, value, destinationFolderId, isRepeated } = action;
  if (copies.length === 0) {
    if (isRepeated && type === 'delete') return [];
    throw new HopelessAction(t('mail.action.notLocal'));
  }
  switch (type) {
    case 'read':
    case 'star': {
      const flag = type === 'read' ? '\\Seen' : '\\Flagged';
      return copies.map(copy => ({ ...copy, do: 'mark', flag, isSet: value !== false }));
    }
    case 'move':
    case 'archive': {
      const sources = sourcesOf(copies, action);
      const destination =
        type === 'move' ? folders.find(({ id }) => id === destinationFolderId) : archiveOf(folders);
      if (!destination) throw new HopelessAction(t('mail.action.noDestination'));
      return sources
        .filter(({ folder }) => folder.id !== destination.id)
        .map(copy => ({ ...copy, do: 'move', destination: destination.path }));
    }
    case 'delete':
      return planDeletion(sourcesOf(copies, action), folders, isRepeated);
    default:
      throw new HopelessAction(t('mail.action.unknownType'));
  }
}

/**
 * The copies to take away. A folder of all mail is no second place to take a message from; and where a repeated
 * action finds none, the first attempt has done it.
 */
function sourcesOf(copies: FolderCopies[], { folderId, isRepeated }: Action): FolderCopies[] {
  const sources = copies.filter(({ folder }) =>
    folderId ? folder.id === folderId : folder.special_use !== '\\All',
  );
  if (sources.length === 0 && !isRepeated) throw new HopelessAction(t('mail.action.notInSource'));
  return sources;
}

function archiveOf(folders: FolderRow[]): FolderRow | undefined {
  const find = (use: string) => folders.find(folder => folder.special_use === use);
  return find('\\All') ?? find('\\Archive');
}

/**
 * What lies in the trash is destroyed, the rest goes there. A repeated deletion leaves the trash alone: it may hold
 * what the first attempt has just put there.
 */
function planDeletion(sources: FolderCopies[], folders: FolderRow[], isRepeated: boolean): Step[] {
  const trash = folders.find(({ special_use: use }) => use === '\\Trash');
  return sources.flatMap((copies): Step[] => {
    if (copies.folder.special_use === '\\Trash') return isRepeated ? [] : [{ ...copies, do: 'destroy' }];
    if (!trash) throw new HopelessAction(t('mail.action.noTrash'));
    return [{ ...copies, do: 'move', destination: trash.path }];
  });
}
