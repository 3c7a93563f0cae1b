/*
 * Checks that building the app leaves the data directory alone, while makeDataFolders fills it and
 * restricts its rights.
 */
import { chmodSync, readdirSync, statSync } from 'node:fs';
import { expect, test } from 'vitest';
import { createApp } from '../app.ts';
import { DATA_DIR } from '../config.ts';
import { makeDataFolders } from './dataDirectory.ts';

test('only the start changes the data directory, and closes it to other users', () => {
  createApp();
  // The folder "config" is there already; anything more would have come from createApp.
  expect(readdirSync(DATA_DIR)).toEqual(['config']);
  // Opened up on purpose: mkdir applies its mode only to a folder it creates, so 0700 at the end
  // proves that an existing folder is closed too.
  chmodSync(DATA_DIR, 0o755);
  makeDataFolders();
  expect(readdirSync(DATA_DIR)).toContain('uploads');
  // The mask drops the bits for the file type and keeps the rights.
  expect(statSync(DATA_DIR).mode & 0o777).toBe(0o700);
});
