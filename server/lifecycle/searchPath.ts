import { augmentPath } from '../shared/pathEnv.ts';

// Imported before everything else, so that each child process started later inherits the longer path.
augmentPath();
