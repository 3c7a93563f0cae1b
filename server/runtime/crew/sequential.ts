/*
 * Works through a crew's task list, one member turn after the other. Each turn has a session of
 * its own, so what it must know of the user's input and the step before is put into its text.
 * Hooks report each step as it starts and ends, and the first failure or interruption ends the
 * run.
 */
import type { CrewFailure } from '../../shared/records/chat.ts';
import type { CrewTask } from '../../shared/records/runtime.ts';
import type { RuntimeContext } from '../session/types.ts';
import { runMemberTurn } from './memberTurn.ts';
import type { CrewOptions, TaskStep } from './types.ts';

/**
 * Cuts only what the next task reads: of 5000 characters it gets the first 4000, while `output`
 * stays whole.
 */
const PASSED_ON_CHARS = 4000;
const TITLE_CHARS = 80;

export type TasksEnd =
  /** `output` is the answer to the last task. */
  { type: 'completed'; output: string } | { type: 'failed'; failure: CrewFailure } | { type: 'interrupted' };

/** Runs the crew's tasks in the order of its list; each gets to know what came of the one before. */
export async function runSequential(
  ctx: RuntimeContext,
  options: CrewOptions,
  userInput: string,
): Promise<TasksEnd> {
  const { crew, roster, hooks, signal } = options;
  let output = '';
  for (const [index, task] of crew.tasks.entries()) {
    if (signal.aborted) return { type: 'interrupted' };
    // A task without a member falls to the first of the roster, which therefore must not be empty.
    const agentId = task.agentId || roster[0]!.agentId;
    const name = roster.find(member => member.agentId === agentId)?.name ?? agentId;
    const text = taskText(task, { userInput, isFirst: index === 0, previous: output });
    const step: TaskStep = {
      agentId,
      agentName: name,
      stepIndex: index + 1,
      stepTotal: crew.tasks.length,
      stepTitle: task.title || text.split('\n')[0]!.slice(0, TITLE_CHARS),
      taskDescription: text,
    };

    hooks.onStatus(agentId, 'busy');
    hooks.onStepStart(step);
    const purpose = `seq${index + 1}`;
    const answer = await runMemberTurn(ctx, options, {
      member: { agentId, name },
      purpose,
      messages: [text],
    });
    // An interrupted answer has no `failure`, so it goes to `onStepCompleted`, carrying its
    // `interrupted` flag.
    if (answer.failure) hooks.onStepFailed(step, answer.failure);
    else hooks.onStepCompleted(step, answer);
    // Comes before the returns below, so that the member doesn't stay busy when the run ends
    // early.
    hooks.onStatus(agentId, 'idle');

    if (answer.failure) return { type: 'failed', failure: answer.failure };
    if (answer.interrupted) return { type: 'interrupted' };
    output = answer.text;
  }
  return { type: 'completed', output };
}

interface Givens {
  userInput: string;
  isFirst: boolean;
  /** The answer to the task before. */
  previous: string;
}

/**
 * Without `{input}` in its description, only the first task gets the user's input, added at the
 * end. The replacement is a function because a plain string would have signs like `$&` in the
 * input read as patterns.
 */
function taskText({ description = '' }: CrewTask, { userInput, isFirst, previous }: Givens): string {
  const asksForInput = description.includes('{input}');
  return [
    description.replaceAll('{input}', () => userInput),
    !asksForInput && isFirst && userInput && `\n\n[User Input]\n${userInput}`,
    previous && `\n\n[上一步产出]\n${previous.slice(0, PASSED_ON_CHARS)}`,
  ]
    .filter(Boolean)
    .join('');
}
