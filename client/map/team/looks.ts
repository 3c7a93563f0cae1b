/*
 * Boils the optional sync fields of a business down to one state, from which the text and the
 * class of the dot follow. An expired login replaces text and dot, but the returned state stays
 * what it was.
 */
import type { PublicReplica } from '../../../server/shared/records/twinReplica.ts';
import { translate as t } from '../../shared/i18n.ts';

type Synced = Partial<
  Pick<PublicReplica, 'syncStatus' | 'pending' | 'conflicts' | 'accessState' | 'isLoginExpired'>
>;

const DOTS = {
  synced: 'dot--ok',
  pending: 'dot--wait',
  conflict: 'dot--warn',
  offline: 'dot--off',
  revoked: 'dot--off',
};

/** How far a business of the team is in step with the company. */
export function syncLook({ accessState, isLoginExpired, syncStatus, conflicts = 0, pending = 0 }: Synced) {
  // The first match wins, and conflicts and pending changes go by their counts alone: 2 conflicts
  // beside 5 pending changes give the state conflict with the count 2.
  const state =
    accessState === 'revoked' || syncStatus === 'revoked'
      ? 'revoked'
      : syncStatus === 'offline'
        ? 'offline'
        : conflicts > 0
          ? 'conflict'
          : pending > 0
            ? 'pending'
            : 'synced';
  const count = state === 'conflict' ? conflicts : pending;
  const text = t(`mapSharing.sync.${isLoginExpired ? 'loginExpired' : state}`, { count });
  return { state, text, dot: isLoginExpired ? 'dot--warn' : DOTS[state] } as const;
}
