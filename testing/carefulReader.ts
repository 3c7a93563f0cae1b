import { answerReview } from './chat.ts';
import type { ModelAnswer, ModelRequest, ModelStep } from './modelServer.ts';

/** What a tool result says about where it goes on. */
const HEADER = /^\[lines \d+-\d+ of \d+[^\]]*?(?:continue with offset=(\d+)|end of file)\]\n/;
const MOVED = /^\[工具结果过大已落盘：共 \d+ 字，完整内容在 (.+?)，用 read_file /;

/**
 * A model that reads to the end whatever it is given: it follows each header to the next page and each pointer into
 * its file. `seen` holds what it was shown, page by page, without the headers.
 */
export function carefulReader(first: ModelStep[]) {
  const seen: string[] = [];

  const next = (content: string, call: { function: { arguments: string } }): ModelStep[] => {
    const moved = MOVED.exec(content);
    if (moved) return [readFile(moved[1]!)];
    const header = HEADER.exec(content);
    seen.push(header ? content.slice(header[0].length) : content);
    return header?.[1] ? [readFile(JSON.parse(call.function.arguments).file_path, Number(header[1]))] : [];
  };

  const answer = (request: ModelRequest): ModelAnswer => {
    const { messages } = request.body;
    if (messages[0].content.startsWith('你是上下文压缩器')) return 'The user wants all of it to be read.';
    const review = answerReview(request);
    if (review) return review;
    const lastAnswer = messages.findLastIndex(({ role }: { role: string }) => role !== 'tool');
    const results = messages.slice(lastAnswer + 1);
    const calls = messages[lastAnswer].tool_calls;
    const steps: ModelStep[] =
      results.length > 0
        ? results.flatMap(({ content }: { content: string }, at: number) => next(content, calls[at]))
        : first;
    return steps.length > 0 ? steps : 'I have read it all.';
  };
  return { answer, seen };
}

export function readFile(file_path: string, offset = 1): ModelStep {
  return { toolCall: { name: 'read_file', arguments: { file_path, offset } } };
}
