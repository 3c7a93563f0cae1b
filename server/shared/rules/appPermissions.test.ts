/*
 * Checks how declaration, grant and draft state together decide a permission; a grant without a
 * declaration still ends in deny.
 */
import { expect, test } from 'vitest';
import { resolveAppPermission } from './appPermissions.ts';

test.each([
  [{ upload: true }, undefined, false, 'allow'],
  [{ upload: true }, undefined, true, 'ask'],
  [{ upload: true }, 'ask', false, 'ask'],
  [{ upload: true }, 'deny', true, 'deny'],
  [{ upload: true }, 'whatever', false, 'allow'],
  [{}, 'allow', false, 'deny'],
])('an app that declares %j and was granted %s, draft %s: %s', (permissions, mode, draft, result) => {
  // Without a mode the whole grant record is missing, not just its entry.
  const granted = mode ? { upload: mode } : undefined;
  expect(resolveAppPermission({ permissions, granted }, 'upload', draft)).toBe(result);
});
