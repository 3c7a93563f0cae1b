/*
 * Checks the shape of declared permissions and appends a translated message for each problem to
 * the caller's list. It goes on after a problem, so one call can report several; only a value that
 * is no record ends it early.
 */
import { isAbsolute } from 'node:path';
import { t } from '../i18n/index.ts';
import { isRecord } from './isRecord.ts';
import { isFilled } from './isText.ts';
import {
  BROWSER_PERMISSIONS,
  FS_ACCESS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from './rules/appPermissions.ts';

const ASKED_OF_USERS = [...BROWSER_PERMISSIONS.map(({ id }) => id), ...LOCAL_PERMISSION_IDS];

/**
 * An empty array passes, since `every` holds where there are no items.
 */
const isTexts = (value: unknown) => Array.isArray(value) && value.every(isFilled);

/** Adds to `errors` what is wrong with the permissions that a mini app or a business declares, each with its place. */
export function validatePermissions(permissions: unknown, errors: string[]): void {
  const report = (place: string, why: string, params?: Record<string, unknown>) =>
    errors.push(`permissions${place}: ${t(`permissions.${why}`, params)}`);

  // Null counts as not declared only here; for a single permission below, just undefined does, so
  // a null there is reported.
  if (permissions === undefined || permissions === null) return;
  if (!isRecord(permissions)) {
    report('', 'object');
    return;
  }
  const { fs, agents, runtimeExternal } = permissions;
  const expectFlags = (ids: readonly string[]) => {
    for (const id of ids) {
      const value = permissions[id];
      if (value !== undefined && typeof value !== 'boolean') report(`.${id}`, 'flag');
    }
  };

  if (Array.isArray(fs)) {
    for (const [index, entry] of fs.entries()) {
      // An entry that is no record is read as one without a path, so it gets a message instead of
      // making the destructuring throw.
      const { path, access } = isRecord(entry) ? entry : {};
      const place = `.fs[${index}]`;
      if (!isFilled(path)) {
        report(place, 'noPath');
        continue;
      }
      if (path !== 'workspace' && !isAbsolute(path) && !path.startsWith('~')) report(place, 'path', { path });
      if (!(FS_ACCESS as readonly unknown[]).includes(access)) report(place, 'access');
    }
  } else if (fs !== undefined) report('.fs', 'list');
  // The first switched id is checked before `agents` and the others after it, which fixes the
  // order of the messages.
  expectFlags(SWITCHED_PERMISSIONS.slice(0, 1));
  if (agents !== undefined && agents !== '*' && !isTexts(agents)) report('.agents', 'agents');
  expectFlags(SWITCHED_PERMISSIONS.slice(1));
  expectFlags(ASKED_OF_USERS);
  if (runtimeExternal !== undefined && !isTexts(runtimeExternal)) report('.runtimeExternal', 'external');
}
