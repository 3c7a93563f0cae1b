import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { type ImapServer, mail, startImapServer } from '../../../testing/imap/index.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import { startSmtpServer } from '../../../testing/smtpServer.ts';

let server: ImapServer;
let backend: TestBackend;
let accountId: string;

beforeAll(async () => {
  server = await startImapServer();
  backend = await startBackend({ env: { VANTREL_LOCALE: 'zh-CN' } });
  const headers = [
    'Content-Type: text/html; charset=utf-8; name="报告 (1).html"',
    'Content-Disposition: attachment',
  ];
  server.folder('INBOX').add(mail({ subject: 'A', headers, text: '<script>1</script>' }));
  server.folder('INBOX').add(mail({ subject: '', text: 'harvest' }), ['\\Seen']);
  accountId = (await ask('/accounts', account())).account.id;
  await vi.waitFor(async () => expect((await ask('/threads')).items).toHaveLength(2), PATIENCE);
});
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await server[Symbol.asyncDispose]();
});

const ask = (path: string, body?: object, method?: string): Promise<any> =>
  backend.json(`/api/mail${path}`, { ...(body && { body }), ...(method && { method }) });
const account = (more = {}) => ({
  email: 'Ann@Example.com',
  password: 'secret',
  imapHost: '127.0.0.1',
  imapPort: server.port,
  imapSecurity: 'none',
  smtpHost: '127.0.0.1',
  smtpPort: 1,
  smtpTls: false,
  ...more,
});

test('lists mail as the page shows it', async () => {
  const { items, nextCursor } = await ask('/threads?folderId=&cursor=&query=&limit=');
  expect(nextCursor).toBeNull();
  expect(items.map((thread: any) => thread.subject).sort()).toEqual(['(无主题)', 'A']);
  const found = await ask('/threads?query=harvest');
  expect(found.items).toMatchObject([
    { accountId, isRead: true, unreadCount: 0, messageCount: 1, snippet: 'harvest', from: [{ name: 'Bob' }] },
  ]);
  const { thread } = await ask(`/threads/${found.items[0].id}`);
  expect(thread).toMatchObject({
    id: found.items[0].id,
    messages: [
      { text: 'harvest\n', html: '', bodyTruncated: false, folders: [{ path: 'INBOX' }], attachments: [] },
    ],
  });
  const { folders } = await ask(`/accounts/${accountId}/folders`);
  expect(folders.map(({ name }: any) => name)).toEqual(['INBOX', 'Archive', 'Drafts', 'Sent', 'Trash']);
  expect(folders[0]).toMatchObject({
    messageCount: 2,
    unreadCount: 1,
    specialUse: '\\Inbox',
    uidValidity: '1',
  });
  expect((await ask('/accounts')).accounts).toMatchObject([{ email: 'ann@example.com', unreadCount: 1 }]);
});

test('hands out attachments for saving only', async () => {
  const [found] = (await ask('/threads?query=has:attachment')).items;
  const { thread } = await ask(`/threads/${found.id}`);
  const [message] = thread.messages;
  const response = await backend.request(`/api/mail/attachments/${message.attachments[0].id}`);
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'content-type': 'text/html',
    'content-length': String(message.attachments[0].size),
    'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent('报告 (1).html')}`,
    'x-content-type-options': 'nosniff',
    'content-security-policy': "default-src 'none'; sandbox",
    'cache-control': 'private, no-store',
  });
  expect(await response.text()).toBe('<script>1</script>\r\n');
  expect((await backend.request('/api/mail/attachments/att-none')).status).toBe(404);

  const path = `/accounts/${accountId}/messages/${message.id}/remote-content`;
  const remoteContent = { accountId, messageId: message.id, allowed: true };
  expect(await ask(path, { allowed: true }, 'PUT')).toEqual({ success: true, remoteContent });
  expect((await ask(`/threads/${found.id}`)).thread.messages[0].remoteContentAllowed).toBe(true);
});

test('keeps uploads of up to 25 MB', async () => {
  const upload = (bytes: number, field = 'file') => {
    const form = new FormData();
    form.append(field, new Blob([new Uint8Array(bytes)], { type: 'text/plain' }), '文件.txt');
    return backend.json('/api/mail/uploads', { body: form });
  };
  const { attachment } = await upload(25 * 1024 * 1024);
  expect(attachment).toMatchObject({ filename: '文件.txt', mimeType: 'text/plain', size: 25 * 1024 * 1024 });
  expect(await upload(25 * 1024 * 1024 + 1)).toEqual({ success: false, error: '单个附件不能超过 25MB' });
  expect(await upload(0)).toEqual({ success: false, error: '附件不能为空' });
  expect(await upload(1, 'other')).toEqual({ success: false, error: '附件上传无效' });
});

test.each([
  [{ email: 'ann' }, 400, '请输入有效的邮箱地址'],
  [{}, 409, '该邮箱已添加'],
  [{ email: 'b@c.de', password: '' }, 400, '新账号需要密码或应用授权码'],
  [{ email: 'b@c.de', imapHost: 'imaps://c.de' }, 400, '服务器主机名无效，请只填写主机名'],
  [{ email: 'b@c.de', smtpPort: 70_000 }, 400, '服务器端口无效'],
  [{ email: 'b@c.de', authMethod: 'oauth' }, 400, '仅支持密码或应用授权码连接'],
  [{ email: 'b@c.de', imapSecurity: 'ssl' }, 400, 'IMAP 安全连接方式无效'],
  [{ email: 5 }, 400, '请输入有效的邮箱地址'],
  [{ email: 'b@c.de', smtpHost: 7 }, 400, '服务器主机名无效，请只填写主机名'],
  [{ displayName: {} }, 400, '"displayName" must be a text'],
])('refuses the account %j', async (input, status, error) => {
  const response = await backend.request('/api/mail/accounts', { body: account(input) });
  expect([response.status, await response.json()]).toEqual([status, { success: false, error }]);
  expect((await ask('/accounts')).accounts).toHaveLength(1);
});

test('completes accounts from what the provider publishes', async () => {
  const input = { email: 'b@qq.com', provider: 'qq', password: 'p', enabled: false };
  const { account: added } = await ask('/accounts', input);
  expect(added).toMatchObject({ imapSecurity: 'tls', imapPort: 993, smtpPort: 465, username: 'b@qq.com' });
  const change = (body: object) => ask(`/accounts/${added.id}`, body, 'PATCH');
  expect((await change({ imapPort: 143, imapTls: true })).account.imapSecurity).toBe('starttls');
  expect((await change({ imapSecurity: 'none', imapTls: true })).account).toMatchObject({ imapTls: false });
  expect(await change({ email: 'ANN@example.com', password: 'q' })).toEqual({
    success: false,
    error: '该邮箱已添加',
  });
  expect((await change({ displayName: 'Bea' })).account).toMatchObject({
    displayName: 'Bea',
    email: 'b@qq.com',
  });
  expect(await ask(`/accounts/${added.id}`, undefined, 'DELETE')).toEqual({ success: true, deleted: true });
  expect((await backend.request(`/api/mail/accounts/${added.id}/sync`, { method: 'POST' })).status).toBe(404);
});

test('tells what was wrong', async () => {
  expect(await ask('/threads?query=has:pdf')).toEqual({
    success: false,
    error: 'has: 仅支持 attachment',
    code: 'MAIL_SEARCH_INVALID',
  });
  expect(await ask('/threads?cursor=x')).toEqual({ success: false, error: '邮件列表游标无效' });
  const wrong = await ask(`/accounts/${accountId}`, { password: 'wrong' }, 'PATCH');
  expect(wrong.success).toBe(true);
  const test = await ask(`/accounts/${accountId}/test`, {}, 'POST');
  expect(test).toEqual({ success: false, error: 'IMAP 认证失败，请检查登录用户名和密码或应用授权码' });
  await ask(`/accounts/${accountId}`, { clearPassword: true }, 'PATCH');
  const sync = await ask(`/accounts/${accountId}/sync`, {}, 'POST');
  expect(sync).toEqual({ success: false, error: '邮箱密码尚未保存，请重新编辑账号' });
  await ask(`/accounts/${accountId}`, { password: 'secret' }, 'PATCH');
  expect((await ask(`/accounts/${accountId}/sync`, {}, 'POST')).folders).toHaveLength(5);
});

test('serves nothing from the folder of mail, and leaves nothing of a deleted account', async () => {
  const folder = join(backend.dataDir, 'mail');
  const [file] = readdirSync(join(folder, 'attachments', accountId));
  for (const path of ['mail.db', 'secrets/.local-key', `attachments/${accountId}/${file}`]) {
    const query = new URLSearchParams({ path: join(folder, path) });
    expect((await backend.request(`/api/file-content?${query}`)).status).toBe(403);
  }
  await ask(`/accounts/${accountId}`, undefined, 'DELETE');
  expect((await ask('/threads')).items).toEqual([]);
  expect(existsSync(join(folder, 'attachments', accountId))).toBe(false);
  expect(readdirSync(join(folder, 'secrets'))).toEqual(['.local-key']);
  expect(server.connections()).toBe(0);
});

test('a backend that is killed while it sends leaves the decision to the user', {
  timeout: 60_000,
}, async () => {
  await using smtp = await startSmtpServer();
  const first = await startBackend();
  const json = (path: string, options?: object) => first.json(`/api/mail${path}`, options);
  const { account: added } = await json('/accounts', {
    body: account({ smtpPort: smtp.port, enabled: false }),
  });
  const input = { accountId: added.id, to: 'bob@example.org', subject: 'Once' };
  const { draft } = await json('/drafts', { body: { ...input, key: 'one' } });
  const again = await first.request('/api/mail/drafts', { body: { ...input, key: 'one' } });
  expect([again.status, draft.id]).toEqual([409, 'draft-one']);
  const { draft: changed } = await json(`/drafts/${draft.id}`, { method: 'PATCH', body: { text: 'Hi' } });
  expect(changed).toMatchObject({ subject: 'Once', text: 'Hi' });
  smtp.fallSilent();
  const sending = json(`/drafts/${draft.id}/send`, { method: 'POST' }).catch(() => null);
  await vi.waitFor(() => expect(smtp.mails).toHaveLength(1), PATIENCE);
  await first.stop('SIGKILL');
  await sending;

  await using second = await startBackend({ dataDir: first.dataDir });
  const [item] = (await second.json('/api/mail/outbox')).outbox;
  const { logs } = await second.json('/api/logs?type=system');
  const notices = logs.filter(({ type }: { type: string }) => type === 'agent_notice');
  expect(notices).toMatchObject([{ content: expect.stringMatching(/“Once” to bob@example.org/) }]);
  expect(item).toMatchObject({ status: 'uncertain', draftId: draft.id });
  const send = () => second.request(`/api/mail/drafts/${draft.id}/send`, { method: 'POST' });
  const blocked = await send();
  expect([blocked.status, await blocked.json()]).toEqual([
    409,
    { success: false, error: expect.any(String), outboxId: item.id, outboxStatus: 'uncertain' },
  ]);
  smtp.refuse(null);
  const decide = (outcome: string) =>
    second.json(`/api/mail/outbox/${item.id}/resolve`, { body: { outcome } });
  expect((await decide('maybe')).success).toBe(false);
  expect((await decide('sent')).outbox).toMatchObject({ status: 'sent', messageId: item.messageId });
  expect((await second.json('/api/mail/drafts')).drafts).toEqual([]);
  expect(smtp.mails).toHaveLength(1);
  rmSync(first.dataDir, { recursive: true });
});
