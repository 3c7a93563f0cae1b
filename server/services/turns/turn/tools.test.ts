/*
 * Checks which tools registerTurnTools puts into a runtime context for windows of different sizes,
 * and what it answers about those it had to leave out. The helper registers the tools for one turn
 * and reads the names and token count back from the context's schemas. A test can hand in its own
 * context to run several turns on it, as the running program does. Settings and offered services
 * are shared by the tests, so their order matters.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { stdioServer } from '../../../../testing/mcpServer.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import { closeMcpServers } from '../../../runtime/mcp/index.ts';
import { createRuntime } from '../../../runtime/session/runtimeContext.ts';
import { offerServices } from '../../../runtime/tools/index.ts';
import { estimateToolsTokens } from '../../../runtime/window/tokens.ts';
import { changeConfig, saveRuntime } from '../../../storage/settings/index.ts';
import { toolServices } from '../../toolServices.ts';
import { registerTurnTools } from './tools.ts';

// Only the desktop program has a browser beside the chat.
vi.hoisted(() => vi.stubEnv('VANTREL_DESKTOP', '1'));
offerServices(toolServices);
afterAll(closeMcpServers);

/** The tools of a turn, by the names in its requests, and what the agent is told about others. */
async function equip(
  room: { contextLimit: number; maxTools: number },
  largestMessage = 0,
  ctx = createRuntime(),
  scope: ConversationScope | null = { agentId: 'a1' },
) {
  const subject = { text: 'Hello', usedTools: new Set<string>() };
  const missing = await registerTurnTools(ctx, {
    agentId: 'a1',
    agent: null,
    scope,
    room,
    run: null,
    subject,
    largestMessage,
  });
  const schemas = ctx.tools.schemas();
  return { missing, names: schemas.map(tool => tool.function.name), tokens: estimateToolsTokens(schemas) };
}

test('in a small window tools leave room for the conversation, and the agent knows which it lacks', async () => {
  const small = await equip({ contextLimit: 16_000, maxTools: Infinity });
  // A third of this window is about 5,333 tokens.
  expect(small.tokens).toBeLessThan(16_000 / 3);
  expect(small.names).toEqual(expect.arrayContaining(['read_file', 'notify_user', 'search_conversation']));
  expect(small.missing).toMatch(/^\[Missing Tools\]\n.+\n.*\bkb_read\b/);

  // The message takes 9,000 tokens where its share is 16,000 / 3, so about 3,667 more are taken
  // from the room for tools.
  const besideLongMessage = await equip({ contextLimit: 16_000, maxTools: Infinity }, 9000);
  expect(besideLongMessage.tokens).toBeLessThan(small.tokens / 2);
  expect((await equip({ contextLimit: 128_000, maxTools: Infinity })).missing).toBeNull();
});

test('an agent with a window of 32K tokens builds businesses, whatever is switched on', async () => {
  changeConfig({ features: { lightApp: true, businessMap: true } });
  saveRuntime({ webSearch: { enabled: true } });
  offerServices({ ...toolServices, mail: { ...toolServices.mail, hasAccounts: () => true } });
  // With some room for what else the tools may have to say.
  const { names } = await equip({ contextLimit: 32_768 - 3 * 150, maxTools: Infinity });
  // Without this the mail accounts offered above would still be there for the tests below.
  offerServices(toolServices);
  expect(names).toEqual(
    expect.arrayContaining(['agent_browser_open', 'mail_search', 'create_business', 'attach_mount']),
  );
});

test('the tools stand in one order, whatever other turns have had, so that the model needn’t read them again', async () => {
  const [small, ctx] = [{ contextLimit: 16_000, maxTools: Infinity }, createRuntime()];
  const { names } = await equip(small, 0, ctx);
  // The turn between has a larger window and no scope, so it changes the set of tools and takes
  // those for the conversation away. The next small turn has to bring back the same list in the
  // same order, which toEqual compares too.
  await equip({ contextLimit: 40_000, maxTools: Infinity }, 0, ctx, null);
  expect((await equip(small, 0, ctx)).names).toEqual(names);
});

test('where a vendor counts tools, those of the user’s servers come before families that matter less', async () => {
  changeConfig({ features: { lightApp: true, businessMap: true } });
  const list = Array.from({ length: 70 }, (_, i) => ({ name: `theirs_${i}` }));
  const server = { id: 's', name: 'Theirs', ...stdioServer(), env: { TOOLS: JSON.stringify(list) } };
  saveRuntime({ mcpServers: [server] });
  const { names } = await equip({ contextLimit: 128_000, maxTools: 128 });
  // With 70 tools from the user's server, at most 58 places are left for all the others.
  expect(names.length).toBeLessThanOrEqual(128);
  expect(names.filter(name => name.startsWith('theirs_'))).toHaveLength(70);
  expect(names).toEqual(expect.arrayContaining(['read_file', 'create_job', 'search_conversation']));
});
