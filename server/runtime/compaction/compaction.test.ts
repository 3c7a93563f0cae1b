import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { type Answer, scriptModel } from '../../../testing/scriptedTurn.ts';
import { DATA_DIR } from '../../config.ts';
import type { LlmCall, WireMessage } from '../llm/types.ts';
import type { SessionEvent } from '../session/types.ts';
import { estimateTokens, eventTokens } from '../window/tokens.ts';
import {
  applyIntraOverlay,
  compactNow,
  fallbackExchangeSummary,
  getRecord,
  maybeCompact,
  notePromptTokens,
  summarizeExchangeGroups,
} from './index.ts';

const llm = { model: 'm', maxTokens: 1000 } as LlmCall;
const notice: WireMessage = { role: 'system', content: 'notice' };

/** One tool exchange: a call, and its result. */
const exchange = (name: string, result = `result of ${name}`): WireMessage[] => [
  {
    role: 'assistant',
    content: null,
    tool_calls: [{ id: name, type: 'function', function: { name, arguments: '{}' } }],
  },
  { role: 'tool', tool_call_id: name, content: result },
];

describe('the overlay of a running turn', () => {
  const head: WireMessage[] = [
    { role: 'system', content: 'prompt' },
    { role: 'user', content: 'go' },
  ];
  const messages = [...head, ...exchange('a'), notice, ...exchange('b'), ...exchange('c')];

  it('puts a summary in the place of the oldest exchanges and keeps the notices among them', () => {
    const [summary, ...rest] = applyIntraOverlay(messages, { covered: 2, summary: 'a and b' }).slice(2);
    expect(summary).toMatchObject({
      role: 'assistant',
      content: '[轮内压缩：本回合更早的 2 次工具交换已摘要]\na and b',
    });
    expect(rest).toEqual([notice, ...exchange('c')]);
  });

  it('covers no more than there is', () => {
    expect(applyIntraOverlay(messages, { covered: 9, summary: 's' })[2]?.content).toMatch(/更早的 3 次/);
    expect(applyIntraOverlay(head, { covered: 9, summary: 's' })).toBe(head);
  });
});

describe('summaries of exchanges', () => {
  const groups = Array.from({ length: 12 }, (_, i) => exchange(`tool${i}`, '字'.repeat(290)));

  it('asks with the earlier summary and the exchanges', async () => {
    const { stream: llmStream, requests } = scriptModel('  new summary\n');
    const summary = await summarizeExchangeGroups({
      llm,
      llmStream,
      groups: [exchange('look')],
      priorSummary: 'old',
    });
    expect(summary).toBe('new summary');
    expect(requests[0]?.messages[1]?.content).toBe(
      '已有摘要：\nold\n\n待压缩的工具执行过程：\n--- 交换 1 ---\n  [调用工具] look({})\n[工具结果] result of look',
    );
  });

  it('keeps its own request inside a small window', async () => {
    const { stream: llmStream, requests } = scriptModel('summary');
    const priorSummary = '旧'.repeat(9000);
    await summarizeExchangeGroups({
      llm,
      llmStream,
      groups: [groups.flat()],
      priorSummary,
      contextLimit: 4000,
    });
    const sent = requests[0]?.messages.map(({ content }) => content).join('') ?? '';
    expect(estimateTokens(sent)).toBeLessThan(4000);
  });

  it.each<[Answer, string]>([
    [['half a summ', { finish: 'length' }], 'SUMMARY_LENGTH_LIMIT'],
    [{ reasoning: 'only thoughts' }, 'EMPTY_SUMMARY'],
  ])('refuses %j', async (answer, code) => {
    const summary = summarizeExchangeGroups({ llm, llmStream: scriptModel(answer).stream, groups });
    await expect(summary).rejects.toMatchObject({ code });
  });

  it('gives up on a silent model, and at once on a cancelled turn', async () => {
    const silent = { llm, llmStream: scriptModel({ silence: true }).stream, groups };
    await expect(summarizeExchangeGroups({ ...silent, timeoutMs: 10 })).rejects.toThrow('within 0.01 s');
    const turn = new AbortController();
    setTimeout(() => turn.abort(), 10);
    await expect(summarizeExchangeGroups({ ...silent, signal: turn.signal })).rejects.toThrow('aborted');
  });

  it('can do without a model: the newest exchanges that fit the budget', () => {
    const record = fallbackExchangeSummary({ groups, priorSummary: 'earlier', tokenBudget: 1500 });
    expect(record).toMatch(
      /^此前模型摘要：\nearlier\n\n\[确定性降级：模型摘要暂不可用；原始 12 个交换组中保留最近 4 组/,
    );
    expect(record).toContain('tool11');
    expect(estimateTokens(record)).toBeLessThanOrEqual(1500);
    const tiny = fallbackExchangeSummary({ groups, priorSummary: '旧'.repeat(5000), tokenBudget: 256 });
    expect(estimateTokens(tiny)).toBeLessThanOrEqual(256);
  });
});

describe('the history between turns', () => {
  let agentId = '';
  beforeEach(({ task }) => {
    agentId = task.id;
  });
  const event = (type: string, content: string) => ({ type, content }) as SessionEvent;
  /** Questions and answers, with the current question at the end. */
  const chat = (turns: number, text = '') => [
    ...Array.from({ length: turns }, (_, i) => [
      event('user/message', `question ${i}${text}`),
      event('assistant/message', `answer ${i}${text}`),
    ]).flat(),
    event('user/message', 'now'),
  ];
  const run = (historyEvents: SessionEvent[], options: object = {}, answer: Answer = 'summary') => {
    const { stream: llmStream, requests } = scriptModel(answer);
    return maybeCompact({ agentId, historyEvents, llm, llmStream, ...options }).then(result => ({
      ...result,
      asked: requests[0]?.messages[1]?.content,
    }));
  };

  it('stays whole while it is small', async () => {
    const history = chat(20);
    notePromptTokens(agentId, { prompt_tokens: 93_199 }, 10_000);
    expect(await run(history)).toMatchObject({ eventsToUse: history, compacted: false });
  });

  it('is summarised after a large prompt, and later on top of that summary', async () => {
    const history = chat(20);
    notePromptTokens(agentId, { prompt_tokens: 83_200 });
    const first = await run(history);
    expect(first).toMatchObject({ compacted: true, summaryToInject: 'summary' });
    expect(first.eventsToUse.map(({ content }) => content)).toEqual(
      history.slice(30).map(({ content }) => content),
    );
    expect(getRecord(agentId)).toMatchObject({ compactedCount: 30, lastCompactedContent: 'answer 14' });

    const more = [...history, event('assistant/message', 'then'), ...chat(12)];
    const second = await run(more, {}, 'second summary');
    expect(second.asked).toMatch(/^已有摘要：\nsummary\n\n待压缩的对话历史：\n用户: question 15\n/);
    expect(second.summaryToInject).toBe('second summary');
  });

  it('keeps the longest end that fits its budget', async () => {
    const history = chat(20, '字'.repeat(100));
    const end = history.slice(-7);
    const historyBudget = end.reduce((sum, one) => sum + eventTokens(one), 0);
    expect((await run(history, { historyBudget })).eventsToUse).toEqual(end);
  });

  it('does not take a repeated text for the end of the summarised part', async () => {
    const ok = event('user/message', '好的');
    const history = [...chat(2), ok, event('assistant/message', 'done'), ...chat(1), ok, ...chat(1)];
    writeRecord({ summary: 'known', createdAt: '', compactedCount: 6, lastCompactedContent: '好的' });
    expect(await run(history)).toMatchObject({ summaryToInject: 'known', eventsToUse: history.slice(7) });
    expect(await run([...chat(2), ok])).toMatchObject({ summaryToInject: undefined });
  });

  it.each<[Answer]>([[{ fail: 'no network' }], [''], [['cut', { finish: 'length' }]]])(
    'stays whole when the model answers %j',
    async answer => {
      const history = chat(20);
      const states: string[] = [];
      const options = { historyBudget: 50, onStatus: (status: string) => states.push(status) };
      expect(await run(history, options, answer)).toMatchObject({ eventsToUse: history, compacted: false });
      expect(states).toEqual(['compacting_context', 'compacting_done']);
      expect(getRecord(agentId)).toBeUndefined();
    },
  );

  it('is summarised on request, and remembered only if wanted', async () => {
    const ask = (persist: boolean) =>
      compactNow({ agentId, llm, llmStream: scriptModel('short').stream, text: 'long text', persist });
    expect(await ask(false)).toBe('short');
    expect(getRecord(agentId)).toBeUndefined();
    await ask(true);
    expect(getRecord(agentId)?.summary).toBe('short');
  });

  function writeRecord(record: object) {
    writeFileSync(join(DATA_DIR, 'compactions.json'), JSON.stringify({ [agentId]: record }));
  }
});
