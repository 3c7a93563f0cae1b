/*
 * Answers mail operations over one read-only database connection, opened when an operation first
 * asks for it and kept for later ones.
 */
import { workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { answerCalls } from '../../../shared/programs/remote.ts';
import { Statements } from '../database/statements.ts';
import { mailOperations } from './operations.ts';

let opened: Statements | null = null;

answerCalls(
  mailOperations(() => {
    opened ??= new Statements(new Database(workerData.file, { readonly: true, timeout: 5000 }));
    return opened;
  }),
);
