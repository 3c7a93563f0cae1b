/*
 * Checks that prepareChat replaces a picture kept as a data URL in a user event with a reference
 * to its file, and that it leaves the event's pictures alone when one of the files is gone.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { initDb } from '../../../models/db.ts';
import { addMessage } from '../../../models/messageLog.ts';
import { append, listConversation } from '../../../runtime/conversation/index.ts';
import { prepareChat } from './talk.ts';

test('pictures that earlier releases have kept in the conversation are read from their files, where those are there', () => {
  initDb();
  const scope = { agentId: 'iris' };
  prepareChat(scope);
  const data = `data:image/png;base64,${'A'.repeat(60_000)}`;
  const path = join(process.env.VANTREL_DATA_DIR!, 'photo.png');
  writeFileSync(path, 'photo');
  // Row and event share one id: the row names the paths, the event holds the pictures as data.
  const say = (id: string, paths: string[]) => {
    const attachments = paths.map(file => ({ path: file, name: 'photo.png', isImage: true }));
    const timestamp = new Date().toISOString();
    addMessage({
      id,
      type: 'chat',
      from: 'dashboard',
      to: 'iris',
      content: id,
      timestamp,
      details: { attachments },
    });
    append('iris', { type: 'user/message', eventId: id, content: id, images: paths.map(() => data) });
  };
  say('there', [path]);
  say('half gone', [path, '/gone.png']);
  prepareChat(scope);
  const images = listConversation(scope).map(event => (event.type === 'user/message' && event.images) || []);
  expect(images[0]).toMatchObject([{ path, bytes: 5 }]);
  // One of the two paths leads to no file, so both pictures stay as data, even the one whose file
  // is there.
  expect(images[1]).toHaveLength(2);
  expect(images[1]?.[0] === data).toBe(true);
});
