import type { WireMessage } from '../llm/types.ts';
import {
  DEFAULT_CONTEXT_LIMIT,
  MAX_RESULT_TOKENS,
  requestTokens,
  totalMessageTokens,
} from '../window/tokens.ts';
import type { Turn } from './state.ts';

/** Kept free for the answer. */
const ANSWER_SHARE = 0.1;
/** Even the last of many results says something. */
const MIN_SHARE = 256;

/** What is left of the window for the results of one step, which all reach the model together. */
export interface ResultRoom {
  /** The tokens that the next result may take, when so many calls are still to be run, the next one included. */
  share: (callsLeft: number) => number;
  take: (tokens: number) => void;
}

/** `request` is what the model has just answered, and `answer` what it said. */
export function openResultRoom(
  request: WireMessage[],
  answer: WireMessage,
  { tools, contextLimit, options }: Pick<Turn, 'tools' | 'contextLimit' | 'options'>,
): ResultRoom {
  const prompt = options.keepsPrompt && request.findLast(({ role }) => role === 'user');
  const instructions = request.filter(message => message.role === 'system' || message === prompt);
  const fixed = requestTokens(instructions, tools);
  const conversation = totalMessageTokens([...request, answer]) - totalMessageTokens(instructions);
  // Earlier messages give way: the next results get a third of what instructions and tools leave in any case.
  const third = Math.floor((contextLimit - fixed) / 3);
  let free = Math.max(third, contextLimit * (1 - ANSWER_SHARE) - fixed - conversation);
  // With the results of the two steps before, a page still fits into a small window.
  const most = contextLimit < DEFAULT_CONTEXT_LIMIT ? Math.min(third, MAX_RESULT_TOKENS) : MAX_RESULT_TOKENS;
  return {
    share: callsLeft => Math.max(MIN_SHARE, Math.min(most, Math.floor(free / callsLeft))),
    take: tokens => {
      free -= tokens;
    },
  };
}
