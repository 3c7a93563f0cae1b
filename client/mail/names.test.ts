// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { SpecialUse } from '../../server/shared/records/mail.ts';
import { safeFilename } from '../shared/platform/saveFile.ts';
import { folderKind } from './folders/kinds.ts';
import { fullNames, senderName } from './people.ts';
import { isInTrash } from './thread/trash.ts';
import { listTime } from './times.ts';

test.each<[string, SpecialUse | null, string]>([
  [' Sent Items ', null, 'sent'],
  ['Drafts', null, 'drafts'],
  ['Drafts', '\\Drafts', 'serverDrafts'],
  ['Spam', '\\Archive', 'archive'],
  ['供应商', null, 'custom'],
  ['constructor', null, 'custom'],
])('the folder "%s" with %s is %s', (name, specialUse, kind) => {
  expect(folderKind({ name, specialUse })).toBe(kind);
});

test('a list shows the time of today, the day of this year, and the year of others', () => {
  const now = new Date(2026, 5, 10, 12);
  const shown = (...date: [number, number, number, number]) => {
    const iso = new Date(...date).toISOString();
    return [listTime(iso, 'zh-CN', now), listTime(iso, 'en-US', now)];
  };
  expect(shown(2026, 5, 10, 0)).toEqual(['00:00', '00:00']);
  expect(shown(2026, 5, 9, 23)).toEqual(['6月9日', 'Jun 9']);
  expect(shown(2025, 11, 18, 9)).toEqual(['2025年12月18日', 'Dec 18, 2025']);
  expect(listTime(undefined, 'en-US')).toBe('');
});

test('people without a name have their address, and nobody has a word', () => {
  expect([senderName([]), senderName([{ name: '', address: 'a@b.c' }])]).toEqual(['Unknown', 'a@b.c']);
  expect(fullNames([{ name: '林悦', address: 'l@b.c' }, { address: 'd@b.c' }])).toBe('林悦 <l@b.c>, d@b.c');
  expect(fullNames([])).toBe('—');
  expect(safeFilename('a/b:c?.pdf')).toBe('a_b_c_.pdf');
});

test('a thread lies in the trash only when all of it does', () => {
  const message = (...uses: (SpecialUse | null)[]) => ({ folders: uses.map(specialUse => ({ specialUse })) });
  const lies = (...messages: object[]) => isInTrash({ messages } as never);
  expect(lies(message('\\Trash'), message('\\Trash'))).toBe(true);
  expect(lies(message('\\Trash'), message('\\Inbox'))).toBe(false);
  expect(lies(message('\\Trash', '\\All'))).toBe(false);
  expect(lies(message())).toBe(false);
});
