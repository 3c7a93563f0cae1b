import { test } from 'vitest';

const IS_WINDOWS = process.platform === 'win32';

/** For what plain Windows lacks: links, rights of files, and a shell with the programs of Unix. */
export const unixTest = test.skipIf(IS_WINDOWS);

/** The mode of a file that its owner alone may read, as far as the system knows such a right. */
export const OWNER_ONLY = IS_WINDOWS ? 0o666 : 0o600;
