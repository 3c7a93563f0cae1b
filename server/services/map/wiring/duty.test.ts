import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../../testing/chat.ts';
import { addNodes, addTable, mapCalls } from '../../../../testing/map.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
} from '../../../../testing/modelServer.ts';

let model: ModelServer;
let backend: TestBackend;
beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model, { agents: ['agent-001', 'agent-002'] }));
});
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await model.close();
});

const tool = (name: string, args: object): ModelAnswer => [{ toolCall: { name, arguments: args } }];

/** Topics that an agent on duty writes texts for. */
async function openDesk(agentId: string) {
  const call = mapCalls(backend);
  const [nodeId] = (await addNodes(backend, `Texts of ${agentId}`)) as [string];
  const states = ['new', 'writing', { value: 'written', terminal: true }];
  const fields = [{ name: 'Title' }, { name: 'State', type: 'select', options: states }, { name: 'Text' }];
  const { id: tableId, ids } = await addTable(backend, nodeId, 'Topics', fields);
  await call('POST /mounts', { nodeId, itemType: 'agent', itemId: agentId });
  const add = (Title: string) =>
    call(`POST /tables/${tableId}/rows`, { values: { [ids.Title!]: Title, [ids.State!]: 'new' } });
  const rows = async (): Promise<unknown[][]> =>
    (await call(`GET /tables/${tableId}/rows`)).rows.map((row: any) => Object.values(row.values));

  /** Claims as it is told to, writes a text for each row, and is done when nothing is left. */
  const work = ({ body }: ModelRequest, write = (title: string) => `On ${title}`): ModelAnswer => {
    const last = body.messages.at(-1);
    if (last.role === 'tool' && !last.content.startsWith('{')) return 'All written.';
    if (last.role === 'tool') {
      const claimed = JSON.parse(last.content).rows as { id: string; values: Record<string, string> }[];
      if (claimed.length === 0) return 'Nothing left.';
      return claimed.map(({ id: row_id, values }) => {
        const done = { [ids.State!]: 'written', [ids.Text!]: write(values[ids.Title!]!) };
        return {
          toolCall: { name: 'update_table_row', arguments: { row_id, values_json: JSON.stringify(done) } },
        };
      });
    }
    const asked = JSON.stringify(last.content).replaceAll('\\"', '"').replaceAll('\\\\', '');
    const told = /table_id=(\S+?)、field_id=(\S+?)、from_state="(.+?)"、to_state="(.+?)"/.exec(asked);
    if (!told) return 'Hello.';
    const [, table_id, field_id, from_state, to_state] = told;
    return tool('claim_table_rows', { table_id, field_id, from_state, to_state });
  };
  return { nodeId, tableId, add, rows, work };
}

test('a row that waits wakes the agent on duty once, and moves on with its result', async () => {
  const desk = await openDesk('agent-001');
  const events = await backend.events();
  const isFree = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const answer = answerReview(request) ?? desk.work(request);
    const isLast = typeof answer === 'string' && answer.startsWith('All');
    return isLast ? [{ until: isFree.promise }, { text: answer }] : answer;
  });
  await desk.add('Cats');
  await waitUntil(async () => (await desk.rows())[0]!.includes('On Cats'), 20_000);
  expect(await desk.rows()).toEqual([['Cats', 'written', 'On Cats']]);

  // What the user says waits until the agent is done with its rows.
  await say(backend, 'agent-001', 'Good morning');
  isFree.resolve();
  await events.next('agent_progress', ({ type, data }) => type === 'complete' && data.response === 'Hello.');
  expect(events.of('agent_progress').filter(({ type }) => type === 'cancelled')).toEqual([]);
  expect(events.of('hook_fired')).toMatchObject([{ agentId: 'agent-001', status: 'sent' }]);
});

test('the user hears of rows that an agent had taken when its turn failed', async () => {
  const desk = await openDesk('agent-002');
  model.answerAlways(request =>
    request.body.messages.at(-1).role === 'tool' ? { status: 400, body: 'No' } : desk.work(request),
  );
  const events = await backend.events();
  await desk.add('Dogs');
  const { content } = await events.next('agent_message', ({ type }) => type === 'agent_notice');
  expect(content).toContain('in the table “Topics”, 1 row(s) are still at “writing”');
  const { messages } = await backend.json('/api/messages/history?agentId=agent-002');
  expect(messages.map((message: any) => message.content)).toContain(content);
});
