import { augmentPath } from '../shared/programs/pathEnv.ts';

// Imported before everything else: the login shell takes its time, and the start waits for it.
void augmentPath();
