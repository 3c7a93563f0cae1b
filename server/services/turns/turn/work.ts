/*
 * Carries one message from its acceptance to the result of the model's turn. It recalls the
 * conversation, equips the agent's long-lived runtime context with tools, opens a route to the
 * model, fills the session log with instructions and history, and hands all of it to runTurn.
 * Whether the message is plain chat decides the path: then there is a scope, the history comes
 * from the stored conversation and new events are written back to it. What is acquired on the way
 * is put on one stack and given back when the function ends, by a result or an error.
 */
import { getSnapshot } from '../../../models/knowledgeSnapshots.ts';
import { notePromptTokens } from '../../../runtime/compaction/index.ts';
import { contextProtocol } from '../../../runtime/conversation/index.ts';
import { releaseProxy } from '../../../runtime/llmProxy/index.ts';
import { projectSessionEvents } from '../../../runtime/session/log.ts';
import type { NewSessionEvent, SessionEvent } from '../../../runtime/session/types.ts';
import type { KnowledgeScope } from '../../../runtime/tools/map/types.ts';
import { runTurn } from '../../../runtime/turn/index.ts';
import type { TurnResult } from '../../../runtime/turn/types.ts';
import { requestTokens } from '../../../runtime/window/tokens.ts';
import { AGENT_MAX_ITERATIONS } from '../../../shared/rules/limits.ts';
import { unlessAborted } from '../../../shared/unlessAborted.ts';
import { appWorkspaceSection } from '../../../storage/appWorkspace.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { listAgents } from '../../agents/index.ts';
import { contextLimitOf, maxToolsOf, openModelRoute, resolveLlm } from '../../llm/index.ts';
import { appPageSection } from '../prompt/appPage.ts';
import { buildSystemPrompt } from '../prompt/turnPrompt.ts';
import * as subagents from '../subagentManager/index.ts';
import { isPlainChat, isWork, type TurnMessage } from '../turnMessage.ts';
import { continuationLoopGuard } from './continuation.ts';
import { writeDebugMessages } from './debugMessages.ts';
import { loadGivenHistory } from './history.ts';
import { openInbox, takesMessages } from './inbox.ts';
import { recall } from './recall.ts';
import type { MessageTurn } from './runner.ts';
import { runtimeOf } from './runtimes.ts';
import { fillSession, keepEvents } from './session.ts';
import { registerTurnTools } from './tools.ts';

/** The share of the window that earlier conversation may take. */
const HISTORY_SHARE = 0.35;
/** The share up to which instructions, tools and a chat may fill the window, if that leaves the chat more. */
const CHAT_SHARE = 0.8;

/** Prepares a turn and runs it; whatever it held is free again when this settles. */
export async function workOn(turn: MessageTurn): Promise<TurnResult> {
  const { taskId, agentId, message, signal, report, requeue } = turn;
  const agent = parseAgentMd(agentId);
  const model = resolveLlm(agent);
  report.status('busy');

  // Gives things back in reverse order: events stop being kept before the session is emptied, then
  // the route's lease is released, and the inbox closes last.
  using held = new DisposableStack();
  const ctx = runtimeOf(agentId);
  // Without a snapshot there is no run, and the tools get null for both ids even if the message
  // names them.
  const knowledge = getSnapshot(message.executionId, message.nodeId);
  const run = knowledge && runOf(message);
  const toolMeta = {
    taskId,
    agentId,
    jobId: message.jobId ?? null,
    chatSessionId: message.chatSessionId ?? null,
    executionId: run?.executionId ?? null,
    nodeId: run?.nodeId ?? null,
  };
  // Open before the slow steps, so that what arrives meanwhile joins this turn.
  const inbox = takesMessages(message)
    ? openInbox(ctx, toolMeta, { isChat: isPlainChat(message), requeue })
    : undefined;
  held.defer(() => inbox?.close());

  const contextLimit = contextLimitOf(agent, model);
  // A window of 128,000 tokens leaves 44,800 for earlier conversation.
  const historyBudget = Math.floor(contextLimit * HISTORY_SHARE);
  const scope = isPlainChat(message) ? { agentId, resetAt: message.contextResetAt ?? null } : null;
  // Before the slow steps too: the next turn must know of this message even if the user interrupts it here.
  const conversation = await recall(turn, scope, { contextLimit, historyBudget });

  const room = { contextLimit, maxTools: maxToolsOf(model) };
  // Where recall answered null, the message alone is measured: its history is loaded further down,
  // as that needs the opened model.
  const told = toldIn(conversation ?? [{ type: 'user/message', content: message.content }]);
  const tools = registerTurnTools(ctx, {
    agentId,
    agent,
    scope,
    room,
    run,
    largestMessage: Math.max(...told.map(({ tokens }) => tokens)),
    subject: {
      ...message,
      text: message.content,
      earlierText: told.map(({ words }) => words).join('\n'),
      usedTools: toolsUsedIn(conversation ?? []),
    },
  });
  const missingTools = await unlessAborted(tools, signal);
  const route = openModelRoute(model);
  // Hangs on the promise and not on the lease, since the wait below may end before the route is
  // open; a lease that comes later is released all the same. The empty catch only keeps this
  // second chain from ending in an unhandled rejection, as the await below reports the failure.
  held.defer(() => void route.then(({ lease }) => releaseProxy(lease)).catch(() => {}));
  const { llm, lease } = await unlessAborted(route, signal);

  const onStatus = report.status;
  // An empty conversation counts as one; null alone leads to the given history.
  const history =
    conversation ??
    (await loadGivenHistory(agentId, message, { llm, contextLimit, historyBudget, signal, onStatus }));
  const renewableBudget = isConversation(message);
  // Has to come after the tools are registered, because the prompt names those that the context
  // now holds.
  const systemPrompt = buildSystemPrompt(agent, {
    agentId,
    toolNames: ctx.tools.schemas().map(tool => tool.function.name),
    windowSize: AGENT_MAX_ITERATIONS,
    renewableBudget,
    roster: listAgents(),
  });
  const workspace = message.jobId ? appWorkspaceSection(message.jobId) : null;
  const opening = [systemPrompt, appPageSection(message.appId), workspace, missingTools].filter(
    text => text !== null,
  );
  const events = opening.map(content => ({ type: 'system/message' as const, content }));
  // Fill first, keep afterwards. Filling removes the persister, so the history isn't appended to
  // the stored conversation a second time; the other way round, the events of this turn would not
  // be stored.
  held.defer(fillSession(ctx, agentId, [...events, ...history]));
  if (scope) held.defer(keepEvents(ctx, agentId));
  writeDebugMessages(ctx.sessions.deriveMessages(agentId));

  const prompts = opening.map(content => ({ role: 'system' as const, content }));
  // Counted without the history, to see what is left for a chat. In a window of 128,000 tokens,
  // 20,000 for instructions leave 102,400 - 20,000 = 82,400, which is more than 44,800 and is
  // used; 60,000 would leave 42,400, and the 44,800 stand.
  const instructions = requestTokens(prompts, ctx.tools.schemas());
  log(agentId, `开始: 上下文 ${contextLimit}, 历史 ${history.length} 条, 模型 ${model.model}`);
  const guard = renewableBudget ? continuationLoopGuard(message.history ?? [], message.content, scope) : null;
  const result = await runTurn(ctx, agentId, {
    llm,
    maxIterations: AGENT_MAX_ITERATIONS,
    renewableBudget,
    contextLimit,
    signal,
    toolMeta,
    inbox,
    proxyLease: lease,
    subagents,
    ...(guard && { initialLoopGuard: guard }),
    keepsPrompt: message.turnKind !== 'plain_chat' && Boolean(message.jobId || knowledge?.promptBlock),
    ...(knowledge?.promptBlock && { protectedKnowledge: knowledge.promptBlock }),
    ...(scope && {
      contextScope: scope,
      contextProtocol,
      historyBudget: Math.max(historyBudget, Math.floor(contextLimit * CHAT_SHARE) - instructions),
    }),
  });
  log(agentId, `结束: ${result.reason}, ${result.steps} 步, ${result.llmCalls} 次模型调用`);
  if (result.usage && !scope) notePromptTokens(agentId, result.usage, instructions);
  return result;
}

/** What was said to the agent. As long as it sees that, it keeps the tools for it. */
function toldIn(events: NewSessionEvent[]): { words: string; tokens: number }[] {
  // Each message is measured by itself, because the largest one decides how much room the tools
  // must give up. What stood beside a message counts as said too.
  return events
    .filter(event => event.type === 'user/message')
    .map(event => ({
      words: `${event.beside ?? ''}\n${event.content ?? ''}`,
      tokens: requestTokens(projectSessionEvents([event as SessionEvent])),
    }));
}

function toolsUsedIn(events: NewSessionEvent[]): Set<string> {
  // Results of tools are what counts here, so a call that has no result yet adds no name.
  return new Set(events.flatMap(event => (event.type === 'tool/result' ? event.name : [])));
}

/** The run at a node that a turn works for, and looks things up for. */
function runOf({ executionId, nodeId, type }: TurnMessage): KnowledgeScope {
  const caller = type === 'node_closeout' ? 'closeout' : 'execution';
  // Both ids are there: this is called only when a snapshot has been found for them.
  return { executionId: executionId!, nodeId: nodeId!, caller };
}

/** Somebody talks to the agent and may ask it to go on: its tool budget can be renewed. */
function isConversation(message: TurnMessage): boolean {
  // Work comes first: a message that counts as work gets no renewable budget, even if its turn is
  // a plain chat.
  return !isWork(message) && (message.turnKind === 'plain_chat' || message.type === 'chat');
}

function log(agentId: string, text: string): void {
  console.log(`[NodeRuntimeChat] ${agentId} ${text}`);
}
