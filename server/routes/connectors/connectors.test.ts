import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

let backend: TestBackend;
const file = () => join(backend.dataDir, 'connectors', 'wecom', 'state.json');

beforeAll(async () => {
  backend = await startBackend({
    env: { VANTREL_LOCALE: 'zh-CN' },
    prepare(dataDir) {
      const folder = join(dataDir, 'connectors', 'wecom');
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'host.json'), '{"enabled": true}');
      writeFileSync(join(folder, 'state.json'), '{"pending": {"a": ');
    },
  });
});
afterAll(() => backend?.[Symbol.asyncDispose]());

test.each([
  ['POST', 'skype/start', 404, 'UNKNOWN', '未知连接器'],
  ['PATCH', 'wecom', 400, 'NO_ROUTING', '该连接器没有自动路由配置'],
  ['POST', 'wecom/login/complete', 400, 'NO_COMPLETION', '该连接器不需要手动完成授权'],
  ['GET', 'wecom/qr', 404, 'NO_CODE_YET', '二维码尚未生成，请稍后重试'],
  ['POST', 'weixin/install', 400, 'NO_INSTALLER', '微信连接器随工作台更新，没有独立 CLI 安装器'],
  ['POST', 'feishu/send', 400, 'NO_SENDING', '该连接器不提供用户主动发送'],
  ['POST', 'feishu/start', 400, 'FEISHU_NOT_AUTHORIZED', '请先完成飞书应用授权'],
  ['POST', 'feishu/login', 400, 'FEISHU_NOT_INSTALLED', '请先安装飞书官方 CLI'],
  ['POST', 'feishu/activate', 400, 'BAD_VERSION', '非法版本号'],
  ['POST', 'feishu/rollback', 400, 'NO_PREVIOUS_VERSION', '没有可回滚的上一版本'],
  ['POST', 'feishu/queue/x', 400, 'NO_SUCH_MESSAGE', '队列记录不存在'],
  ['DELETE', 'feishu/queue', 400, 'CONFIRM_CLEAR', '清理历史异常需要明确确认'],
])('%s %s is refused in words and with a code', async (method, path, status, code, error) => {
  const answer = await backend.request(`/api/connectors/${path}`, { method });
  expect(answer.status).toBe(status);
  expect(await answer.json()).toMatchObject({ success: false, code: `CONNECTOR_${code}`, error });
});

test('a connector without a code to scan has none, and a route that has nothing to say only succeeds', async () => {
  const code = await backend.request('/api/connectors/feishu/qr');
  expect([code.status, await code.text()]).toEqual([404, '']);
  expect(await backend.json('/api/connectors/feishu/stop', { method: 'POST' })).toEqual({ success: true });
});

test('changes the routing of Feishu as a whole or not at all', async () => {
  const patch = (body: object) => backend.json('/api/connectors/feishu', { method: 'PATCH', body });
  const agents = { ann: { name: 'Ann', alias: 'A' } };
  const allowChats = [' c1 ', '', 'c1', 'constructor'];
  const bindings = { c1: 'ann', c2: null, __proto__x: 'ann' };
  expect(await patch({ agents, defaultAgentId: 'ann', allowChats, bindings })).toMatchObject({
    success: true,
    agents,
    defaultAgentId: 'ann',
    allowChats: ['c1', 'constructor'],
    bindings: { c1: 'ann', __proto__x: 'ann' },
  });
  const refused = { allowChats: [], bindings: { c1: 'constructor' } };
  expect(await patch(refused)).toMatchObject({ success: false, error: '聊天绑定指向未知 Agent' });
  expect((await patch({})).allowChats).toEqual(['c1', 'constructor']);
});

test('a damaged file stops its own connector alone, and stays until somebody has mended it', async () => {
  const { connectors } = await backend.json('/api/connectors');
  expect(connectors.map(({ id, status }: any) => [id, status])).toEqual([
    ['weixin', 'stopped'],
    ['wecom', 'degraded'],
    ['feishu', 'stopped'],
  ]);
  expect(connectors[1].lastError).toBe('连接器文件 wecom/state.json 已损坏，请修复或移走后重试');
  const start = () => backend.json('/api/connectors/wecom/start', { method: 'POST' });
  expect(await start()).toMatchObject({ success: false, code: 'CONNECTOR_DAMAGED_FILE' });
  expect(readFileSync(file(), 'utf8')).toBe('{"pending": {"a": ');
  writeFileSync(file(), '{}');
  expect(await start()).toMatchObject({ success: false, code: 'CONNECTOR_WECOM_NOT_INSTALLED' });
});
