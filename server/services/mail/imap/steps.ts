import { t } from '../../../i18n/index.ts';
import type { MailActionType, MailOperationPayload, MailPlace } from '../../../shared/records/mail.ts';
import { HopelessAction } from '../actions/failures.ts';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { type Copy, copiesOf } from './copies.ts';
import { destinationOf, type TransferType } from './transfer.ts';

/** What is to be done to some messages in one folder. */
export type Step = { folder: FolderRow; uids: number[] } & Deed;

type Deed =
  | { do: 'mark'; flag: '\\Seen' | '\\Flagged'; isSet: boolean }
  | { do: 'move'; destination: string }
  | { do: 'destroy' };

/** What the server has to do for an action, going by where the messages lie now. */
export function planSteps(
  store: MailDatabase,
  accountId: string,
  type: MailActionType,
  payload: MailOperationPayload,
): Step[] {
  const copies = copiesOf(store, payload.messageIds);
  if (type !== 'read' && type !== 'star') return planMoves(store, accountId, type, payload, copies);
  if (copies.length === 0) throw new HopelessAction(t('mail.action.notLocal'));
  const flag = type === 'read' ? '\\Seen' : '\\Flagged';
  return inFolders(copies, { do: 'mark', flag, isSet: payload.value !== false });
}

function planMoves(
  store: MailDatabase,
  accountId: string,
  type: TransferType,
  { moves = [], destroys = [], destinationFolderId }: MailOperationPayload,
  copies: Copy[],
): Step[] {
  const sql = 'SELECT * FROM mail_folders WHERE account_id = ? ORDER BY rowid';
  const folders = store.all<FolderRow>(sql, accountId);
  const destination = destinationOf({ type, destinationFolderId }, folders);
  if (moves.length > 0 && !destination) throw new HopelessAction(t('mail.action.noDestination'));

  const at = ([messageId, folderId]: MailPlace) =>
    copies.filter(copy => copy.messageId === messageId && copy.folder.id === folderId);
  /** Another program may have renamed the folder since: the message is taken from where it lies now. */
  const find = (place: MailPlace) =>
    folders.some(({ id }) => id === place[1])
      ? at(place)
      : copies.filter(
          ({ messageId, folder }) =>
            messageId === place[0] && folder.special_use !== '\\All' && folder.special_use !== '\\Trash',
        );
  // One that has arrived, or is gone, needs nothing more; this is also what a lost answer leaves.
  const isElsewhere = (place: MailPlace) =>
    find(place).length === 0 &&
    copies.some(({ messageId }) => messageId === place[0]) &&
    at([place[0], destination!.id]).length === 0;
  if (moves.length > 0 && moves.every(isElsewhere)) throw new HopelessAction(t('mail.action.notInSource'));

  const moved = moves.flatMap(find).filter(({ folder }) => folder.id !== destination!.id);
  return [
    ...inFolders(moved, { do: 'move', destination: destination?.path ?? '' }),
    ...inFolders(destroys.flatMap(at), { do: 'destroy' }),
  ];
}

const inFolders = (copies: Copy[], deed: Deed): Step[] =>
  [...Map.groupBy(copies, ({ folder }) => folder.id).values()].map(group => ({
    folder: group[0]!.folder,
    uids: group.flatMap(({ uids }) => uids),
    ...deed,
  }));
