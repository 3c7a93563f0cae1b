/*
 * Runs the request guard and the trimming of events on made-up conversations whose sizes are set
 * in tokens. Those sizes come from `filler`, which relies on the estimates that the first table
 * checks, so a change of the estimator can upset the later cases too. The guard cases compare what
 * would be sent with what went in: which turns stay, what is cut, and what has to come back
 * unchanged. The last group cuts a log of events instead of messages.
 */
import { describe, expect, it } from 'vitest';
import type { WireMessage } from '../llm/types.ts';
import { projectSessionEvents } from '../session/log.ts';
import type { SessionEvent } from '../session/types.ts';
import { spillPointer } from '../toolWire/index.ts';
import {
  estimateTokens,
  eventTokens,
  messageTokens,
  requestTokens,
  totalMessageTokens,
} from '../window/tokens.ts';
import { guardLlmRequest, trimEventsByTokenBudget } from './index.ts';

/** A text that is estimated at `tokens`, with the overhead of its message included. */
const filler = (tokens: number) => '字'.repeat(tokens - 4);
const message = (role: WireMessage['role'], content: string): WireMessage => ({ role, content });
const picture = (data: string): WireMessage => ({
  role: 'user',
  content: [
    { type: 'text', text: 'look' },
    { type: 'image_url', image_url: { url: `data:image/png;base64,${data}` } },
  ],
});

// The two characters of 你好 come to 2 tokens, the rate that `filler` counts on.
it.each([
  ['', 0],
  ['abcd', 3],
  ['你好', 2],
  ['你好ab', 3],
  ['，', 0],
  ['😀', 1],
])('estimates %j at %i tokens', (text, tokens) => expect(estimateTokens(text)).toBe(tokens));

it('estimates a picture at one price, whatever its data', () => {
  // 4 for the message, 4096 for the picture and 3 for the four letters of "look".
  expect(messageTokens(picture('A'.repeat(1_300_000)))).toBe(4 + 4096 + 3);
  // A window of 8,000 tokens has room for one beside instructions and tools.
  expect(requestTokens([picture('A')])).toBeLessThan(2000);
});

describe('guardLlmRequest', () => {
  // Without tools, the messages alone decide what fits.
  const guard = (messages: WireMessage[], contextLimit = 100_000) =>
    guardLlmRequest(messages, [], contextLimit);

  it('drops the oldest turns that the window has no room for', () => {
    const older = ['oldest', 'middle', 'newest'].map(name => message('user', name + filler(25_000 - 5)));
    // With 40,500 tokens left, "newest" takes about 25,000; the remaining 15,500 are too few for
    // "middle", and the walk back through the turns ends there.
    const sent = guard([message('system', filler(5_000)), ...older, message('user', filler(10_000))]);
    // The second, tighter pass leaves 40,500 tokens, so that of the older turns only the newest stays.
    expect(sent.map(({ content }) => String(content).slice(0, 6))).toEqual([
      '字字字字字字',
      'newest',
      '字字字字字字',
    ]);
  });

  it('refuses what cannot fit, and names the window', () => {
    // System messages are neither shortened nor dropped, so these 80,000 tokens stay whatever else
    // goes.
    const tooMuch = [message('system', filler(80_000)), message('user', 'hi')];
    expect(() => guard(tooMuch)).toThrow(
      'The conversation does not fit into the window of the model (about 100000 tokens).',
    );
  });

  it('cuts the results of the turn before when prompts and tools take half of the window', () => {
    const tool_calls = [{ id: 'a', type: 'function' as const, function: { name: 'look', arguments: '{}' } }];
    const messages: WireMessage[] = [
      message('system', filler(9_000)),
      message('user', 'look'),
      { role: 'assistant', content: null, tool_calls },
      { role: 'tool', tool_call_id: 'a', content: filler(15_000) },
      message('user', 'and?'),
    ];
    const tools = [{ type: 'function' as const, function: { name: 'look', description: filler(7_000) } }];
    const sent = guardLlmRequest(messages, tools, 30_000);
    // Uncut, the messages come to more than 24,000 tokens. The same roles with a total below
    // 20,000 show that the result was shortened and its turn kept.
    expect(sent.map(({ role }) => role)).toEqual(messages.map(({ role }) => role));
    expect(totalMessageTokens(sent)).toBeLessThan(20_000);
  });

  /** A step whose calls carry these arguments, and their results. */
  const step = (calls: Record<string, object>, results: string[]): WireMessage[] => [
    {
      role: 'assistant',
      content: null,
      tool_calls: Object.entries(calls).map(([id, args]) => ({
        id,
        type: 'function',
        function: { name: 'look', arguments: JSON.stringify(args) },
      })),
    },
    ...results.map<WireMessage>((content, i) => ({
      role: 'tool',
      tool_call_id: Object.keys(calls)[i],
      content,
    })),
  ];
  const resultsOf = (messages: WireMessage[]) =>
    messages.filter(({ role }) => role === 'tool').map(({ content }) => content);

  it('puts placeholders for large old tool results, with the file of a spilled one', () => {
    const spilled = `${spillPointer(123456, '/data/result.log')}\n${filler(5_000)}`;
    const results = [spilled, ...Array(5).fill(filler(5_000))];
    const sent = guard([
      message('user', 'go'),
      ...results.flatMap((result, i) => step({ [i]: {} }, [result])),
    ]);
    // The four newest of the six results stay whole; the two older ones exceed 4,096 tokens and
    // are replaced. The second placeholder says 4996, not 5000, because it counts the text without
    // the 4 tokens of its message.
    expect(resultsOf(sent)).toEqual([
      '[旧工具结果已移除以节省上下文（原 123456 字）；如需内容可用 read_file("/data/result.log") 分段读取]',
      '[旧工具结果已移除以节省上下文（原约 4996 tokens）；如需内容请重新调用工具获取]',
      ...Array(4).fill(filler(5_000)),
    ]);
  });

  it('leaves what has joined a turn behind the work that it came after', () => {
    const messages = [
      message('system', 'prompt'),
      message('user', 'Enter order 1'),
      ...step({ a: {} }, ['fine']),
      message('system', 'Enter order 2'),
      ...step({ b: {} }, ['fine']),
    ];
    // The second system message parts the question from the step after it, so the last turn
    // doesn't begin with the user. The order must survive as well: moved to the front, "Enter
    // order 2" would read like part of the prompt.
    expect(guard(messages)).toEqual(messages);
  });

  it('keeps all results that the model has not answered yet, and cuts what it has seen first', () => {
    const newest = Array(6).fill(filler(8_000));
    const asked = { a: {}, b: {}, c: {}, d: {}, e: {}, f: {} };
    // Six results are more than the four newest that are spared by number; these stay because they
    // follow the last assistant message.
    expect(resultsOf(guard([message('user', 'go'), ...step(asked, newest)]))).toEqual(newest);

    // 30,000 and six times 8,000 make 78,000 tokens, too many for 64,000. The old result has been
    // answered and is not among the four newest, so it gives way.
    const sent = guard(
      [message('user', 'go'), ...step({ old: {} }, [filler(30_000)]), ...step(asked, newest)],
      64_000,
    );
    expect(resultsOf(sent).slice(1)).toEqual(newest);
    expect(totalMessageTokens(sent)).toBeLessThan(64_000);
  });

  it.each([
    ['a small window', 32_000, 0],
    ['a large one, some steps later', 128_000, 4],
  ])('cuts a file that the agent has written itself in %s', (_, window, stepsLater) => {
    // These are 64,000 characters. In the small window the call is still a recent one and is held
    // to the cap for one message; after four later steps it is no longer among the four newest
    // calls and is held to 4,096 tokens. The path survives because texts are not cut below 200
    // characters.
    const written = { path: '/a/report.md', content: 'One line of it. '.repeat(4_000) };
    const later = Array.from({ length: stepsLater }, (_, i) => step({ [i]: {} }, ['fine']));
    const sent = guard(
      [message('user', 'go'), ...step({ w: written }, ['Written.']), ...later.flat()],
      window,
    );
    const args = JSON.parse(sent[1]!.tool_calls![0]!.function.arguments);
    expect(args).toEqual({
      path: written.path,
      content: expect.stringMatching(/^One line of it\. .*…\[此处省略 \d+ 字，工具收到的是全文\]$/),
    });
    expect(totalMessageTokens(sent)).toBeLessThan(window * 0.6);
  });

  it('cuts an over-long message at the end of a sentence', () => {
    const sentence = 'One sentence of many. ';
    const [, cut] = guard([message('user', 'go'), message('assistant', sentence.repeat(2_000))], 16_000);
    // The pattern expects the last sentence without its full stop, directly before the marker.
    expect(cut?.content).toMatch(
      /^(One sentence of many\. )+One sentence of many\n\n\[\.\.\.内容过长，已截断\.\.\.\]$/,
    );
    expect(messageTokens(cut!)).toBeLessThanOrEqual(8_000);
  });

  it('cuts what stands beside the words before the words', () => {
    const words = filler(6_000);
    const long = {
      type: 'user/message',
      content: words,
      beside: filler(3_000),
      seq: 2,
      timestamp: '',
    } as const;
    // The message has to come from the projection, which remembers its words alone under that very
    // object; one written by hand would have its text cut instead. Together the texts take about
    // 9,000 tokens, above half of the window, while the words take 5,996.
    const [, sent] = guard([message('user', 'go'), ...projectSessionEvents([long])], 16_000);
    expect(sent?.content).toBe(words);
  });

  it('keeps older turns beside a photo', () => {
    const messages = [
      message('user', 'first'),
      message('assistant', 'answer'),
      picture('A'.repeat(3_000_000)),
    ];
    // The length of the data adds nothing to the price of a picture, so the older turns keep their
    // room.
    expect(guard(messages)).toEqual(messages);
  });

  it('keeps the body of a request below the size that endpoints take', () => {
    // Control characters take six bytes each in JSON, far more than their tokens tell.
    const noisy = '\u0001'.repeat(40_000);
    // Uncut, each text would take 240,000 bytes in JSON, though the window has 100,000 tokens.
    const sent = guard([message('user', `old${noisy}`), message('user', `new${noisy}`)]);
    expect(sent.map(({ content }) => String(content).slice(0, 3))).toEqual(['new']);
  });
});

describe('trimEventsByTokenBudget', () => {
  // The cast covers missing fields such as `seq`; the trimming itself reads only the type and
  // leaves sizes to `eventTokens`.
  const event = (type: string, content: string) => ({ type, content }) as SessionEvent;
  const [question, call, result, next, answer] = [
    event('user/message', 'question'),
    event('assistant/message', 'call'),
    event('tool/result', 'result'),
    event('user/message', 'next'),
    event('assistant/message', 'answer'),
  ] as const;
  const history = [question, call, result, next, answer];
  const sum = (events: SessionEvent[]) => events.reduce((total, one) => total + eventTokens(one), 0);

  // A sum equal to the budget still fits. In the second row the result would fit too, but the call
  // before it doesn't, so the history starts at the next user message. In the third no user
  // message follows the cut, which leaves the last event.
  it.each([
    ['keeps everything that fits', sum(history), history],
    ['moves a cut at a tool result on to the next question', sum([result, next, answer]), [next, answer]],
    ['keeps the last event alone when nothing fits', 1, [answer]],
  ])('%s', (_, budget, expected) => expect(trimEventsByTokenBudget(history, budget)).toEqual(expected));
});
