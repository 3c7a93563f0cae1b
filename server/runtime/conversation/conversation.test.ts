/*
 * Plays whole chats against a scripted model and a real database, and checks what each request
 * contains. Every message gets a fresh runtime that is filled from the store, so whatever a later
 * turn knows must have been saved by an earlier one. Requests are sorted into summaries, reviews
 * and work by their tools and first message, and most tests answer the first two in a standard
 * way. Small windows and budgets force compaction within a few turns.
 */
import { beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { reviewOf } from '../../../testing/chat.ts';
import { type Answer, type AnswerStep, scriptModel } from '../../../testing/scriptedTurn.ts';
import { initDb } from '../../models/db.ts';
import type { LlmCall, LlmRequest } from '../llm/types.ts';
import { createRuntime } from '../session/runtimeContext.ts';
import { runTurn } from '../turn/index.ts';
import type { TurnOptions } from '../turn/types.ts';
import { requestTokens } from '../window/tokens.ts';
import {
  append,
  contextProtocol,
  getSnapshot,
  listConversation,
  prepareScope,
  registerConversationTools,
} from './index.ts';
import { commitSegment, createPendingSegment, listSummaries, listSummarised, search } from './store/index.ts';
import type { ConversationScope } from './types.ts';

/**
 * In tokens. With it the default history budget of `chat` comes to 2800.
 */
const WINDOW = 8000;

let scope: ConversationScope;
beforeAll(() => initDb());
// The tests share one database, so an agent of its own for each keeps their histories apart.
beforeEach(({ task }) => {
  scope = { agentId: `agent-${task.id}` };
});

/** One message and its turn, as after a start of the program: only the database is remembered. */
async function chat(
  content: string,
  answer: Answer,
  { overhead = 0, ...options }: Partial<TurnOptions> & { overhead?: number } = {},
) {
  // The order matters. The new message is stored before the history is listed, or the turn
  // wouldn't see it; the persister is set only after the stored events were copied into the
  // session, or they would be stored a second time.
  const ctx = createRuntime();
  const statuses: string[] = [];
  ctx.on('agent/status', ({ status }) => statuses.push(status));
  prepareScope(scope);
  append(scope.agentId, { type: 'user/message', content });
  ctx.sessions.append('s', { type: 'system/message', content: `You are an agent.${'字'.repeat(overhead)}` });
  for (const event of listConversation(scope)) ctx.sessions.append('s', event);
  ctx.sessions.setPersister((_, event) => append(scope.agentId, event));
  registerConversationTools(ctx, scope);
  // The overhead is paid twice, in the system prompt and in this tool's description: 2000 stands
  // for 4000 characters that no summary can remove.
  if (overhead > 0)
    ctx.tools.register('heavy', { description: '字'.repeat(overhead), parameters: {}, execute: () => '' });

  const model = scriptModel(answer);
  // A test's own options come last and so replace the window, the budget or the signal set here.
  const result = await runTurn(ctx, 's', {
    llm: { baseUrl: 'http://model.test/v1', model: 'm' } as LlmCall,
    llmStream: model.stream,
    llmRetryDelays: [0],
    contextLimit: WINDOW,
    historyBudget: Math.floor(WINDOW * 0.35),
    contextScope: scope,
    contextProtocol,
    ...options,
  });
  return { result, requests: model.requests, statuses, phase: getSnapshot(scope).phase };
}

type Kind = 'summary' | 'review' | 'work';
/**
 * The tools are looked at first, because only a review is offered `finish_review`. A summary is
 * known by the beginning of its system prompt, and what remains is work.
 */
const kindOf = ({ tools = [], messages }: LlmRequest): Kind => {
  if (tools.some(tool => tool.function.name === 'finish_review')) return 'review';
  return String(messages[0]?.content).startsWith('你是上下文压缩器') ? 'summary' : 'work';
};
/**
 * Null unless the request ends with a tool's result, so a script can tell its first step from the
 * later ones.
 */
const lastResult = ({ messages }: LlmRequest) => {
  const last = messages.at(-1);
  return last?.role === 'tool' ? JSON.parse(String(last.content)) : null;
};

/** A model that summarises, reviews as it is told to, and does its work as the test says. */
const model =
  (work: (request: LlmRequest) => ReturnType<Extract<Answer, (request: LlmRequest) => unknown>>) =>
  (request: LlmRequest) => {
    // Only work reaches the test's own script; summaries get a fixed sentence and reviews the
    // standard three steps below.
    const kind = kindOf(request);
    if (kind === 'work') return work(request);
    return kind === 'summary' ? 'A summary.' : review(request);
  };

/** Finds the newest words of the user, reads them and makes them the goal. */
function review(request: LlmRequest) {
  // The last result tells which step is due. Without one, the review searches; a result with
  // `items` leads to reading the first that has an event's id; a result with `events` supplies the
  // id for the finish.
  const result = lastResult(request);
  if (!result) return { call: 'search_conversation', args: { type: 'user/message', limit: 2 } };
  const found = result.items?.find(({ eventId }: { eventId?: string }) => eventId);
  if (found) return { call: 'read_conversation', args: { eventIds: [found.eventId] } };
  return { call: 'finish_review', args: reviewOf(result.events[0].eventId) };
}

/**
 * The filler alone has 12 × 150 = 1800 characters.
 */
const longText = (topic: string) => `${topic} ${'lorem ipsum '.repeat(150)}`;

describe('a long chat in a small window', () => {
  it('goes on through summaries and reviews, and still knows its first message', async () => {
    await chat('The password of the vault is swordfish.', 'Noted.');
    for (let n = 1; n <= 12; n++) {
      const turn = await chat(
        longText(`question ${n}`),
        model(() => longText(`answer ${n}`)),
      );
      expect(turn).toMatchObject({ phase: 'RUNNING', result: { reason: 'stop' } });
      for (const request of turn.requests) {
        // The limit is 7200 tokens, so a tenth of the window stays free for the answer, in
        // requests for summaries and reviews too.
        expect(requestTokens(request.messages, request.tools)).toBeLessThan(WINDOW * 0.9);
      }
    }
    expect(listSummarised(scope, 50).length).toBeGreaterThan(3);

    // Fails if the password is still in a request for work. The model can then only get at it by
    // searching the stored conversation.
    const remember = model(request => {
      expect(JSON.stringify(request.messages)).not.toContain('The password of the vault');
      return { call: 'search_conversation', args: { query: 'password of the vault', role: 'user' } };
    });
    // A review's search returns `items` as well, so the kind has to be checked before the result
    // is used as an answer. The last item must be the very first message for the test to pass.
    const { result } = await chat('Which password did I name first?', request =>
      lastResult(request)?.items && kindOf(request) === 'work'
        ? `You said: ${lastResult(request).items.at(-1).snippet}`
        : remember(request),
    );
    expect(result.content).toBe('You said: The password of the vault is swordfish.');
  });

  it('repeats each request in the next one, and leaves out only what a summary holds, but for the last answer', async () => {
    // Collects the requests for summaries in full. A question that has left the working requests
    // must be found in one of them.
    const summarised: string[] = [];
    let before: LlmRequest['messages'] = [];
    for (let n = 1; n <= 30; n++) {
      const { requests } = await chat(
        `question ${n}.`,
        model(({ messages }) =>
          n % 5 === 0 && messages.at(-1)?.role === 'user'
            ? { call: 'search_conversation', args: { query: `answer ${n - 1}.`, limit: 2 } }
            : `answer ${n}. ${'This is what I think of it. '.repeat(20)}`,
        ),
        { overhead: 2000 },
      );
      for (const request of requests) {
        const text = JSON.stringify(request.messages);
        const kind = kindOf(request);
        if (kind === 'summary') {
          summarised.push(text);
          // A summary rewrites the history, so the next request for work has nothing to repeat; an
          // empty list makes the comparison below hold by itself.
          before = [];
        }
        if (kind !== 'work') continue;
        // Compares the beginning of this request with the whole previous one, so even a small
        // change to an older message fails the test.
        expect(request.messages.slice(0, before.length)).toEqual(before);
        before = request.messages;
        // The full stop belongs to the words searched for: without it, `question 1` would also be
        // found in `question 10.`.
        const missing = Array.from({ length: n }, (_, i) => `question ${i + 1}.`).filter(
          words => !text.includes(words) && !summarised.join().includes(words),
        );
        expect(missing).toEqual([]);
        // The last answer must still be in the request itself, at least with its beginning, even
        // if a summary has covered it. The first turn has none before it.
        if (n > 1) expect(text).toContain(`answer ${n - 1}. This is what I think of it. This`);
      }
    }
    // Thirty turns must need between three and seven summaries: enough to put the rule to the
    // test, but not one for every few messages.
    expect(summarised.length).toBeGreaterThan(2);
    expect(summarised.length).toBeLessThan(8);
  });

  it('hands on what an old summary tells when that leaves the requests, though no review has found it', async () => {
    for (let n = 1; n <= 12; n++) {
      const { requests } = await chat(n === 1 ? 'The vault opens with swordfish.' : 'Go on.', request => {
        const text = JSON.stringify(request.messages);
        // Takes the first bracketed id of 36 characters from the request. The scripted summary
        // cites it, and the check below expects the same sentence without it.
        const [source] = /\[[\w-]{36}\]/.exec(text) ?? [];
        return kindOf(request) === 'summary' && text.includes('swordfish')
          ? `The vault: swordfish ${source}.`
          : model(() => longText('answer'))(request);
      });
      // In a small window, it isn't told where that was said.
      if (listSummaries(scope, 1).length > 0)
        expect(JSON.stringify(requests.at(-1)!.messages)).toContain('The vault: swordfish.');
    }
    // At least three summaries must exist, or the fact would never have had to pass from an old
    // one to a newer one.
    expect(listSummaries(scope, 9).length).toBeGreaterThan(2);
  });

  it.each([
    ['the user', { type: 'user/message' }],
    ['the agent', { type: 'assistant/message' }],
  ] as const)('sums up whole what %s has written, however long it is', async (_, message) => {
    // Fillers of 3600 characters stand between the four facts, so one message exceeds 10,800
    // characters and cutting out its middle would lose some of them.
    const facts = ['Mia is allergic to peanuts.', 'She is nine.', 'She likes trains.', 'Call her Mimi.'];
    await chat('Hello.', 'Hello.');
    append(scope.agentId, { ...message, content: facts.join(` ${'lorem ipsum '.repeat(300)}`) });
    for (let n = 1; n <= 12; n++) {
      const { requests } = await chat('Go on.', request => {
        const text = JSON.stringify(request.messages);
        // The scripted summary repeats only those facts that its request shows. One that is
        // missing from the input is therefore missing from the summary too, and the check after
        // the turn finds out.
        return kindOf(request) === 'summary'
          ? `${facts.filter(fact => text.includes(fact)).join(' ')} ${'More words. '.repeat(80)}`
          : model(() => longText('answer'))(request);
      });
      // Checked after each of the twelve turns, because a fact may get lost at any later summary,
      // not just at the first.
      const text = JSON.stringify(requests.at(-1)!.messages);
      expect(facts.filter(fact => !text.includes(fact))).toEqual([]);
    }
  });

  it('hands on what the oldest summary tells when there are too many of them', async () => {
    // Each fact becomes a message with a committed summary of its own, written straight into the
    // store, so 24 summaries exist before any model is asked.
    const told = Array.from({ length: 24 }, (_, i) => `Fact ${i + 1}.`);
    prepareScope(scope);
    for (const content of told) {
      const { eventId, seq } = append(scope.agentId, { type: 'user/message', content });
      const range = { startSeq: seq, endSeq: seq, startEventId: eventId, endEventId: eventId };
      commitSegment(scope, createPendingSegment(scope, range).segmentId, content);
    }
    const wide = { contextLimit: 40_000, historyBudget: 2000 };
    // Reports the oldest fact only if the request contains it. The full stop in the pattern keeps
    // `Fact 11.` from passing for it.
    const tell = ({ messages }: LlmRequest) => /Fact 1\./.exec(JSON.stringify(messages))?.[0] ?? 'Nothing.';
    const answer = (request: LlmRequest) =>
      kindOf(request) === 'summary' ? tell(request) : model(() => longText('answer').repeat(8))(request);
    // The answer has 8 × 1807 = 14,456 characters, far more than the history budget has room for,
    // so the next turn has something to compact.
    await chat('Go on.', answer, wide);
    const { requests } = await chat('And?', answer, wide);
    // One request must do for all the old summaries together, and afterwards every one of the 24
    // facts must still reach the model.
    expect(requests.filter(request => kindOf(request) === 'summary')).toHaveLength(1);
    const text = JSON.stringify(requests.at(-1)!.messages);
    expect(told.filter(fact => !text.includes(fact))).toEqual([]);
  });

  it('needs no summary for thoughts that the model isn’t sent again', async () => {
    for (let n = 1; n <= 4; n++) {
      const { requests } = await chat('Go on.', [{ reasoning: longText('thought') }, 'Fine.']);
      // Each turn must consist of a single request for work, although its reasoning alone has over
      // 1800 characters.
      expect(requests.map(kindOf)).toEqual(['work']);
    }
  });

  it('loses no word of the user to a model that makes no summaries', async () => {
    for (let n = 1; n <= 12; n++) {
      const { result, requests } = await chat(
        `question ${n}. ${'Please. '.repeat(30)}`,
        request =>
          kindOf(request) === 'summary' ? { finish: 'length' } : model(() => longText('answer'))(request),
        { overhead: 2000 },
      );
      expect(result.content).toContain('answer');
      // A question may be in the last request or in a stored summary. Since the model's summaries
      // are all cut, a stored one has to hold the user's words without its help.
      const text = JSON.stringify([requests.at(-1)!.messages, listSummaries(scope, 9)]);
      expect(
        Array.from({ length: n }, (_, i) => `question ${i + 1}.`).filter(one => !text.includes(one)),
      ).toEqual([]);
    }
    expect(listSummaries(scope, 9).length).toBeGreaterThan(0);
  });

  it('keeps what the user has said for good, as far as there is room, and finds the rest', async () => {
    await chat(longText('first'), longText('answer'));
    const { eventId } = append(scope.agentId, { type: 'user/message', content: 'All of my wishes.' });
    // All hundred wishes cite the same event, so they differ only in their numbers, and the
    // highest number is the newest.
    const durable = Array.from({ length: 100 }, (_, i) => ({
      text: `No. ${i + 1}: no more of it.`,
      eventId,
    }));
    const { requests } = await chat(
      'And?',
      request => {
        // This review knows the id beforehand and skips the search: it reads the event first, then
        // finishes with the hundred wishes.
        if (kindOf(request) === 'review' && lastResult(request)?.events)
          return { call: 'finish_review', args: reviewOf(eventId, { durable }) };
        if (kindOf(request) === 'review') return { call: 'read_conversation', args: { eventIds: [eventId] } };
        return kindOf(request) === 'summary' ? 'A summary.' : 'Fine.';
      },
      { historyBudget: 2000 },
    );
    const text = JSON.stringify(requests.at(-1)!.messages);
    // The newest twenty must be there and No. 60 must not. Where exactly the room ends in between
    // is left open.
    expect(text).toContain('No. 100: ');
    expect(text).toContain('No. 81: ');
    expect(text).not.toContain('No. 60: ');
    // What was left out of the request can still be found by a search, which leads back to the
    // event it was cited from.
    expect(search(scope, { query: 'No. 60:' }).items).toMatchObject([{ eventId }]);
  });

  it.each<[Kind, 'cancelled' | 'killed', string]>([
    ['summary', 'cancelled', 'RUNNING'],
    ['summary', 'killed', 'RUNNING'],
    ['review', 'cancelled', 'COMPACTED'],
    ['review', 'killed', 'REVIEWING'],
  ])('goes on where a %s was %s', async (kind, how, phase) => {
    await chat(longText('first'), longText('answer'));
    const turn = new AbortController();
    // A cancelled turn is waited for until it has ended. A killed one is left hanging on its
    // silent model, so the store keeps the state it had at that moment.
    await new Promise<unknown>(resolve => {
      const stopped = chat(
        'Go on.',
        request => {
          if (kindOf(request) !== kind) return model(() => 'Never.')(request);
          // The process that died takes no further part; its turn is only cleared away below.
          setTimeout(() => (how === 'killed' ? resolve(null) : turn.abort()));
          return { silence: true };
        },
        { signal: turn.signal, historyBudget: 2000 },
      );
      if (how === 'cancelled') resolve(stopped);
    });
    expect(getSnapshot(scope)).toMatchObject({ phase });

    const {
      result,
      requests,
      phase: after,
    } = await chat(
      'Well?',
      model(() => 'Here I am.'),
    );
    expect(result.content).toBe('Here I am.');
    expect(after).toBe('RUNNING');
    // A summary that was interrupted has to be asked for again, once. An interrupted review
    // already had its summary committed, so only the review is repeated.
    expect(requests.map(kindOf).filter(one => one === 'summary')).toHaveLength(kind === 'summary' ? 1 : 0);
    turn.abort();
  });

  it('goes on uncompacted when its summaries fail, and asks again only some steps later', async () => {
    await chat(longText('first'), longText('answer'));
    const { result, requests, phase } = await chat(
      'Go on.',
      request => {
        if (kindOf(request) === 'summary') return { finish: 'length' };
        // Every call adds messages to the next request, so the turn goes on through many steps and
        // ends once a request holds 25.
        return request.messages.length < 25
          ? { call: 'look', args: { at: request.messages.length } }
          : 'Done.';
      },
      { historyBudget: 2000 },
    );
    expect(result.reason).toBe('stop');
    // The positions count requests, not steps: a failed summary at 0, the work of steps 1 and 2, a
    // summary at 3, the work of steps 3 to 6, and a summary at 8 before step 7.
    const kinds = requests.map(kindOf);
    // Steps 1, 3 and 7; after the third failure the turn does without.
    expect(kinds.flatMap((kind, i) => (kind === 'summary' ? i : []))).toEqual([0, 3, 8]);
    expect(phase).toBe('RUNNING');
  });

  it('is summarised once for a prompt that filled the window, also when nothing came of the turn', async () => {
    await chat('first', 'answer');
    // The texts of this chat are tiny. Only the reported usage of 8000 tokens, the whole window,
    // can call for a summary.
    const say = () =>
      append(scope.agentId, {
        type: 'assistant/message',
        content: 'And another one.',
        usage: { prompt_tokens: WINDOW },
      });
    say();
    const summaries = async (work: AnswerStep) => {
      const { requests } = await chat(
        'Go on.',
        model(() => work),
      );
      return requests.filter(request => kindOf(request) === 'summary').length;
    };
    // The summary is made before the work fails and must outlast it, so the next turn doesn't ask
    // for another.
    expect(await summaries({ fail: 'bad key' })).toBe(1);
    expect(await summaries('Here I am.')).toBe(0);
    // It counts instructions so high that no summary helps.
    say();
    expect(await summaries('Still here.')).toBe(0);
  });

  it('stays usable after a change to a much smaller model', async () => {
    // The budget is 35% of the window, as in `chat`. The twenty turns fill the history with over
    // 72,000 characters before the window shrinks to 8000 tokens.
    const wide = { contextLimit: 1_000_000, historyBudget: 350_000 };
    for (let n = 1; n <= 20; n++) await chat(longText(`question ${n}`), longText(`answer ${n}`), wide);
    const { result, requests } = await chat(
      'Still there?',
      model(() => 'Yes.'),
    );
    expect(result.content).toBe('Yes.');
    // Holds for the summary and the review as well: they read the old history and must themselves
    // fit the smaller window.
    for (const { messages, tools } of requests) expect(requestTokens(messages, tools)).toBeLessThan(WINDOW);
  });

  it('is summarised early when prompts and tools leave it no room', async () => {
    // System prompt and tool take 4800 characters together in every request for work, which leaves
    // the history much less room than its budget allows.
    for (let n = 1; n <= 12; n++) {
      const { result, requests } = await chat(
        `question ${n}`,
        model(() => longText('answer')),
        { overhead: 2400 },
      );
      expect(result.reason).toBe('stop');
      for (const { messages, tools } of requests) {
        expect(requestTokens(messages, tools)).toBeLessThan(WINDOW);
      }
    }
  });

  it('is reviewed with a picture in it', async () => {
    await chat(longText('first'), longText('answer'));
    // A million characters of picture data would burst the window if a review carried them as
    // text.
    const images = [`data:image/png;base64,${'A'.repeat(1_000_000)}`];
    append(scope.agentId, { type: 'user/message', content: 'Look!', images });
    const { result, requests } = await chat(
      'And?',
      model(() => 'Nice.'),
      { historyBudget: 2000 },
    );
    expect(result.content).toBe('Nice.');
    expect(JSON.stringify(requests.filter(request => kindOf(request) === 'review'))).not.toContain('AAAA');
  });
});
