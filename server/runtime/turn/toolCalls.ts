import { isDeepStrictEqual } from 'node:util';
import { parseExactly, parseToPassOn } from '../../shared/longNumbers.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { ToolCall } from '../llm/types.ts';
import { ToolBlockedError, ToolFailure } from '../session/toolRegistry.ts';
import type { CallContext, ToolExchange } from '../session/types.ts';
import { CANCELLED_RESULT } from '../toolWire/index.ts';
import { estimateTokens } from '../window/tokens.ts';
import { projectArgs, projectCallArguments, projectResult } from './browserSafety.ts';
import { noteAction } from './noteAction.ts';
import { countCall, STOP_AT_REPEATS, WARN_AT_REPEATS } from './repeatGuard.ts';
import type { ResultRoom } from './resultRoom.ts';
import { spillLargeToolResult } from './spill.ts';
import { append, callContext, instruct, isCancelled, raise, type Turn } from './state.ts';

const TRAIL_RESULT_CHARS = 2000;
const SKIPPED = '已跳过：检测到相同参数重复循环，本回合强制收尾';

/** A call as the model has asked for it. With a `fault` in its arguments it never runs. */
export interface AskedCall extends ToolCall {
  fault?: string;
}

/** Runs a step's calls one after another, and tells what kept it from running them all. */
export async function runToolCalls(
  turn: Turn,
  calls: AskedCall[],
  room: ResultRoom,
): Promise<'done' | 'cancelled' | 'loop-breaker'> {
  const message = Symbol('answer');
  for (const [index, call] of calls.entries()) {
    if (isCancelled(turn)) {
      refuseCalls(turn, calls.slice(index), CANCELLED_RESULT);
      return 'cancelled';
    }
    turn.repeats = countCall(turn.repeats, call);
    if (turn.repeats.repeatCount >= STOP_AT_REPEATS) {
      refuseCalls(turn, calls.slice(index), SKIPPED);
      return 'loop-breaker';
    }
    if (turn.repeats.repeatCount === WARN_AT_REPEATS) warnOfRepeats(turn, call.name);
    const exchange: ToolExchange = { id: call.id, message };
    exchange.result = await runToolCall(turn, call, exchange, room.share(calls.length - index));
    room.take(estimateTokens(exchange.result));
  }
  return 'done';
}

/** Every call needs its result in the log, also one that never ran. */
export function refuseCalls(turn: Turn, calls: ToolCall[], reason: string): void {
  for (const { id, name } of calls) {
    append(turn, {
      type: 'tool/result',
      toolCallId: id,
      name,
      content: reason,
      rawContent: reason,
      ok: false,
    });
  }
}

async function runToolCall(
  turn: Turn,
  call: AskedCall,
  exchange: ToolExchange,
  room: number,
): Promise<string> {
  const { name } = call;
  const { args, json, fault } = readArguments(turn, call);
  raise(turn, 'agent/tool-started', { name, args: projectArgs(name, args) });

  const startedAt = turn.now();
  const { ok, raw } = fault
    ? { ok: false, raw: fault }
    : await execute(turn, { name, args, json }, callContext(turn, exchange, room));
  const isPage = ok && turn.ctx.tools.registry.get(name)?.isPaged;
  const { sessionId, step } = turn;
  const result = isPage ? raw : await spillLargeToolResult(raw, { toolName: name, sessionId, step, room });
  const ms = turn.now() - startedAt;

  raise(turn, 'agent/tool-finished', { name, result, ...(!ok && { error: true }) });
  turn.trail.push({
    kind: 'tool',
    name,
    params: loggedArguments({ ...call, arguments: json }),
    result: result.slice(0, TRAIL_RESULT_CHARS),
    ms,
    ok,
  });
  console.log(
    `[agentLoop] Tool ${name} ${ok ? 'succeeded' : 'failed'} after ${ms}ms with ${result.length} characters`,
  );
  append(turn, { type: 'tool/result', toolCallId: call.id, name, content: result, rawContent: raw, ok });
  return result;
}

/** What a call asks for, as its tool understands it. Whatever decides about the call, notes or shows it goes by that. */
function readArguments(
  { ctx }: Turn,
  { name, arguments: json, fault }: AskedCall,
): { args: Record<string, unknown>; json: string; fault?: string } {
  if (fault) return { args: {}, json, fault };
  // An id has all its digits as a text, which our own tools take, too.
  const written = parseExactly(json) as Record<string, unknown>;
  try {
    const args = ctx.tools.registry.get(name)?.readArguments?.(written) ?? written;
    return { args, json: isDeepStrictEqual(args, written) ? json : JSON.stringify(args) };
  } catch (error) {
    return { args: written, json, fault: `Error: ${messageOf(error)}` };
  }
}

/** A call's arguments as the log and the history keep them. */
export function loggedArguments({ name, arguments: json }: ToolCall): string {
  return projectCallArguments(name, json, { preserveUploadPaths: true });
}

/** A tool never ends the turn: its failure is a result that the model can react to. */
async function execute(
  turn: Turn,
  { name, args, json }: { name: string; args: Record<string, unknown>; json: string },
  context: CallContext,
): Promise<{ ok: boolean; raw: string }> {
  const { tools } = turn.ctx;
  const note = noteAction(turn, name, args);
  try {
    // Servers of tools get what the model has written: with other digits, an id would be that of something else.
    const isOutside = !tools.registry.get(name)?.readArguments;
    const given = isOutside ? (parseToPassOn(json) as typeof args) : args;
    const answer = await tools.call(name, given, context);
    const text = typeof answer === 'string' ? answer : (JSON.stringify(answer) ?? '');
    return note.end({ ok: true, raw: projectResult(name, text, args) });
  } catch (error) {
    if (error instanceof ToolFailure) {
      return note.end({ ok: false, raw: projectResult(name, error.message, args) });
    }
    const isBlocked = error instanceof ToolBlockedError;
    if (isBlocked) note.drop();
    const what = isBlocked ? '工具被拦截' : '工具执行失败';
    return note.end({ ok: false, raw: projectResult(name, `${what}: ${messageOf(error)}`, args) });
  }
}

function warnOfRepeats(turn: Turn, name: string): void {
  console.warn(`[agentLoop] The model repeats its call of ${name}`);
  instruct(
    turn,
    `[重复调用警告] 你已连续 ${WARN_AT_REPEATS} 次以完全相同的参数调用 ${name}。` +
      '相同参数几乎不会产生新结果。请阅读该工具的返回结果、更换方法或参数；' +
      '若确实卡住，按 BLOCKED 规则向用户说明。继续重复将被强制收尾。',
  );
}
