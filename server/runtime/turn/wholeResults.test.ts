/*
 * Checks, for several window sizes, that a model which keeps asking for the rest in the end sees
 * every line its tools produced, and sees it just once. A model server and a real backend run in
 * the same test, and each agent plays one scenario through `play`. A scripted reader stands in for
 * the model there and gathers what it is shown in `seen`. The scenarios share one model server, so
 * they must run one after another.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { carefulReader, readFile } from '../../../testing/carefulReader.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { stdioServer } from '../../../testing/mcpServer.ts';
import { type ModelAnswer, type ModelRequest, startModelServer } from '../../../testing/modelServer.ts';

const linesOf = (file: string, count: number) =>
  Array.from({ length: count }, (_, i) => `${file} line ${i + 1}: what the report says about it.`);
/**
 * About 77,000 characters, which `estimateTokens` puts near 58,000 tokens: more than
 * `MAX_RESULT_TOKENS` (32,000).
 */
const report = linesOf('report', 1600);
/**
 * Each part is estimated at some 10,700 tokens, below the smallest window, but all six come to
 * about 64,000.
 */
const six = Array.from({ length: 6 }, (_, i) => linesOf(`part ${i + 1}`, 300));
const customers = Array.from({ length: 1500 }, (_, id) =>
  JSON.stringify({ id, name: `Customer ${id}`, city: 'Ulm', open: id * 3 }),
);

test.each([16_000, 32_000, 128_000, 200_000])(
  'a model with a window of %i tokens gets to see all that its tools gave it',
  async contextLength => {
    await using model = await startModelServer();
    const agents = ['long', 'together', 'one-by-one', 'table', 'writer'];
    await using backend = await startBackend(withModel(model, { contextLength, agents }));
    const events = await backend.events();
    const folder = join(backend.dataDir, 'files');
    mkdirSync(folder);
    const write = (name: string, lines: string[]) => {
      writeFileSync(join(folder, name), lines.join('\n'));
      return join(folder, name);
    };

    // `expected` must hold lines without line breaks, since the shown text is compared with its
    // line breaks taken out.
    const play = async (agentId: string, reader: Reader, expected: string[]) => {
      model.answerAlways(reader.answer);
      const { taskId } = await say(backend, agentId, 'Read it all.');
      const isEnd = (type: string) => ['complete', 'error', 'cancelled'].includes(type);
      const { type, data } = await events.next(
        'agent_progress',
        one => one.taskId === taskId && isEnd(one.type),
      );
      // A long line comes in parts.
      const shown = reader.seen.join('\n').replaceAll('\n', '');
      const missing = expected.filter(line => !shown.includes(line));
      // Splitting at a line that occurs once gives two pieces, so more than two mean a repetition.
      const twice = expected.filter(line => shown.split(line).length > 2);
      // A soft expectation lets the remaining scenarios run after a failure; three sample lines
      // are enough to keep its message short.
      expect
        .soft({ type, response: data.response, missing: missing.slice(0, 3), twice: twice.slice(0, 3) })
        .toEqual({ type: 'complete', response: 'I have read it all.', missing: [], twice: [] });
    };

    await play('long', carefulReader([readFile(write('report.txt', report))]), report);
    const paths = six.map((lines, i) => write(`part-${i + 1}.txt`, lines));
    await play('together', carefulReader(paths.map(path => readFile(path))), six.flat());
    await play('one-by-one', inTurn(paths), six.flat());
    // The server's answer is one line of 86 KB.
    const table = { name: 'Table', ...stdioServer(`[${customers.join()}]`) };
    await backend.json('/api/crewai/mcp/servers', { body: table });
    const greet = { toolCall: { name: 'greet', arguments: { name: 'Ada' } } };
    await play('table', carefulReader([greet]), customers);
    // What it has written itself must not fill its window either.
    const args = { file_path: join(folder, 'written.txt'), content: report.join('\n') };
    const draft = { toolCall: { name: 'write_file', arguments: args } };
    await play('writer', carefulReader([draft]), [`Successfully wrote ${args.content.length} characters`]);
  },
);

type Reader = ReturnType<typeof carefulReader>;

/** Begins with a file when it has come to the end of the one before. */
function inTurn([first, ...others]: string[]): Reader {
  // The inner reader answers first, so it takes in the request before its closing sentence is
  // swapped for the next file. With no file left, that sentence goes through and ends the turn.
  const reader = carefulReader([readFile(first!)]);
  const answer = (request: ModelRequest): ModelAnswer => {
    const said = reader.answer(request);
    return said === 'I have read it all.' && others.length > 0 ? [readFile(others.shift()!)] : said;
  };
  return { ...reader, answer };
}
