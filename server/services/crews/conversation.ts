/*
 * Carries a user's message through a crew. A crew with tasks works through them in sequence; one
 * without holds a discussion, in which the manager's model decides whether to propose a plan, ask
 * one member or let several speak. The map of proposals remembers between messages whether a plan
 * awaits the user's consent, and both the pause and the discussion age it. Progress and results
 * leave through the report's `post`.
 */
import { t } from '../../i18n/index.ts';
import {
  buildRoster,
  buildTranscript,
  type ConvergenceMode,
  type CrewOptions,
  decide,
  extractPlanBlock,
  isConfirmation,
  isStop,
  managerOf,
  runConvergence,
  runDiscussion,
  runSequential,
} from '../../runtime/crew/index.ts';
import { translateLlmError } from '../../runtime/llm/index.ts';
import type { RuntimeContext } from '../../runtime/session/types.ts';
import { registerBuiltinTools, toolRoom } from '../../runtime/tools/index.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { maxToolsOf, resolveLlm, windowOf } from '../llm/index.ts';
import { listCrews } from '../settings/index.ts';
import { buildAgentSystemPrompt, runtimeOf, subagents } from '../turns/index.ts';
import { stopJobsOfCrew } from '../workflow/index.ts';
import { openDiscussion } from './history.ts';
import { openModels } from './models.ts';
import type { CrewReport } from './report.ts';

/**
 * The manager's model sees the end of the discussion: of 3500 characters, the first 500 are
 * dropped.
 */
const DISCUSSION_CHARS = 3000;
const RESULT_CHARS = 2000;

export interface CrewMessage {
  crewId: string;
  taskId: string;
  userInput: string;
  chatSessionId: string | null;
}

/** A plain yes means a plan only right after the question; later on, the manager's model finds out what it means. */
type Proposal = 'just asked' | 'asked earlier';

/** What the managers of crews have proposed since the start and is no workflow yet; null for nothing. */
const proposals = new Map<string, Proposal | null>();

function findProposal(ctx: RuntimeContext, crewId: string, managerId: string): Proposal | null {
  // Undefined means that nothing is known since the start, while null is a known "nothing" and
  // spares the search through the events.
  const known = proposals.get(crewId);
  if (known !== undefined) return known;
  const speeches = ctx.sessions
    .events(crewId)
    .flatMap(event => (event.type === 'assistant/message' && event.agentId === managerId ? event : []));
  // The user has agreed to what became a plan block.
  const last = speeches.at(-1);
  // A proposal found in the events is treated as old, even if it was the last thing said. After a
  // restart a plain yes thus goes to the manager's model and doesn't start the plan by itself.
  return last && !extractPlanBlock(last.content ?? '') ? 'asked earlier' : null;
}

/** Takes note that the user wants quiet, without asking any model, and ends the crew's jobs with a word that means them. */
export async function pauseDiscussion(
  { crewId, userInput }: CrewMessage,
  { post }: CrewReport,
): Promise<void> {
  // An unknown crew stays unknown, so that the next discussion still looks for a proposal in its
  // events.
  if (proposals.get(crewId)) proposals.set(crewId, 'asked earlier');
  openDiscussion(runtimeOf(crewId), crewId, userInput);
  // Other words that ask for quiet end just the talk; jobs go on unless `isStop` recognises the
  // message.
  const stopped = isStop(userInput) ? await stopJobsOfCrew(crewId) : [];
  const notes = stopped.map(title => t('crew.jobStopped', { title }));
  void post('crew_step_completed', {
    agentId: 'system',
    agentName: 'system',
    taskDescription: t('crew.restStopped'),
    output: [t('crew.restMessage'), ...notes].join('\n\n'),
    isManagerResponse: true,
  });
  post('crew_completed', { crewName: crewId, silent: true });
}

/** Lets a crew work on the user's message: on its tasks where it has any, else in a discussion. */
export async function answerUser(
  message: CrewMessage,
  { post, hooks }: CrewReport,
  signal: AbortSignal,
): Promise<void> {
  const { crewId, taskId, userInput, chatSessionId } = message;
  const crew = listCrews().find(({ id }) => id === crewId);
  if (!crew) throw new Error(`项目组不存在: ${crewId}`);
  const roster = buildRoster(crew);
  if (roster.length === 0) throw new Error('项目组没有成员');
  const { name: crewName, tasks } = crew;
  console.log(`[NodeCrewRunner] 运行: ${crewName}（${roster.length} 成员，${tasks.length} 任务）`);

  const ctx = runtimeOf(crewId);
  openDiscussion(ctx, crewId, userInput);
  const silent = tasks.length === 0;
  post('crew_started', { crewName, taskCount: tasks.length, userInput, silent });

  // `using` releases the models when the function is left, by an error too. The work below has to
  // be awaited inside it, or they would be gone while agents still speak.
  using models = await openModels(signal);
  const options: CrewOptions = {
    crew,
    roster,
    sessionId: crewId,
    hooks,
    signal,
    // Tools are registered when a member is prepared, with the user's words at hand, and not for
    // the whole roster in advance.
    prepareAgent: agentId => registerMemberTools(ctx, agentId, userInput),
    promptOf: ({ agentId, name }, turn) =>
      buildAgentSystemPrompt(parseAgentMd(agentId) ?? { id: agentId, name }, turn),
    resolveLlm: models.modelOf,
    windowOf,
    proxyLease: models.lease,
    toolMeta: { taskId, agentId: crewId, jobId: null, crewId, chatSessionId },
    subagents,
  };
  if (silent) {
    await discuss(ctx, options, message, post);
    // An aborted discussion isn't reported as completed.
    if (!signal.aborted) post('crew_completed', { crewName, silent });
    return;
  }
  // An end that is neither completed nor failed posts nothing from here.
  const end = await runSequential(ctx, options, userInput);
  if (end.type === 'completed') {
    post('crew_completed', { crewName, result: end.output.slice(0, RESULT_CHARS) });
  } else if (end.type === 'failed') post('crew_error', end.failure);
}

/** One message brings one decision of the manager, and what follows from it. */
async function discuss(
  ctx: RuntimeContext,
  options: CrewOptions,
  { crewId, userInput }: CrewMessage,
  post: CrewReport['post'],
): Promise<void> {
  const { roster, signal } = options;
  const { agentId, name: agentName } = managerOf(roster);
  const llm = options.resolveLlm(agentId);
  // Has to be read before the entry is overwritten below, which makes each proposal one message
  // older.
  const proposed = findProposal(ctx, crewId, agentId);
  // Returns before the entry changes. If the final plan is interrupted or comes out empty, the
  // proposal still counts as just asked and another yes works.
  if (proposed === 'just asked' && isConfirmation(userInput)) return converge('plan-final');
  // "Just asked" becomes "asked earlier" and null stays null. It happens before the model is
  // called, so it holds even when that call fails.
  proposals.set(crewId, proposed && 'asked earlier');

  const discussion = buildTranscript(ctx, crewId).join('\n').slice(-DISCUSSION_CHARS);
  post('crew_orchestrating', { agentId, agentName, crewId });
  const situation = { roster, discussion, userMessage: userInput, isPlanProposed: Boolean(proposed) };
  const decision = await decide({ llm, signal, ...situation }).catch(error => {
    // The user gets a readable message, and the original error stays attached as the cause.
    throw new Error(translateLlmError(error), { cause: error });
  });
  switch (decision.action) {
    case 'propose':
      return converge(decision.mode);
    case 'direct':
      return runDiscussion(ctx, options, [
        { agentId: decision.agentId, focus: decision.focus || '直接回答用户的问题' },
      ]);
    case 'discuss':
      return runDiscussion(ctx, options, decision.participants);
    default:
      // Fails the type check as soon as a decision gets a further action without a case here.
      decision satisfies never;
  }

  async function converge(mode: ConvergenceMode): Promise<void> {
    const { text, interrupted } = await runConvergence(ctx, options, mode);
    // Without a whole text the user has seen no proposal, so the entry stays as it was.
    if (!text || interrupted) return;
    // Only these two modes change the entry: a proposed plan waits for a yes, and a final one
    // leaves nothing to agree to.
    if (mode === 'plan') proposals.set(crewId, 'just asked');
    else if (mode === 'plan-final') proposals.set(crewId, null);
  }
}

function registerMemberTools(ctx: RuntimeContext, agentId: string, userInput: string): void {
  const agent = parseAgentMd(agentId);
  const room = { contextLimit: windowOf(agentId), maxTools: maxToolsOf(resolveLlm(agent)) };
  // The set of used tools is new with each registration, so nothing carries over from another
  // member or an earlier message.
  const subject = { text: userInput, usedTools: new Set<string>() };
  registerBuiltinTools(ctx, { agentId, agent }, { room: toolRoom(room), subject });
}
