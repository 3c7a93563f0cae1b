/*
 * Turns what happens in one crew run into progress messages, all under the same task id. The hooks
 * hear of a speech or a job step beginning and ending and pass it on through post; one start time,
 * set at each beginning, gives the duration at the end. The abort reason of the run's signal
 * decides how a broken-off answer is labelled. Whoever opens a report has to call close when the
 * run is over, as that clears the task's leftover segments and calls endRunning.
 */
import { t } from '../../i18n/index.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import type { CrewHooks, MemberAnswer } from '../../runtime/crew/index.ts';
import type { ProgressData, ProgressType, ReplyEnd } from '../../shared/records/chat.ts';
import { isModelFault } from '../../shared/rules/messages/replyEnd.ts';
import {
  clearTurnSegments,
  endRunning,
  INTERRUPTION,
  PROGRAM_END,
  postProgress,
  takeTurnSegments,
} from '../turns/index.ts';

const OUTPUT_CHARS = 2000;

export type CrewReport = ReturnType<typeof openCrewReport>;

/** Tells what a crew does in one run. */
export function openCrewReport(taskId: string, crewId: string, signal: AbortSignal) {
  /** One member works after the other. */
  let startedAt = 0;
  // Whole milliseconds since the latest beginning. performance.now() is not moved by a change of
  // the system clock.
  const timeTaken = () => Math.round(performance.now() - startedAt);

  const post = <Type extends ProgressType>(type: Type, data: ProgressData[Type], from = crewId) =>
    postProgress(taskId, from, type, data);

  // An answer that was not interrupted keeps the end it came with, even if the signal has been
  // aborted since. For an interrupted one the abort reason counts: PROGRAM_END gives 'cut-off',
  // INTERRUPTION gives 'interrupted', and a plain abort() falls through to 'cancelled'.
  const endOf = ({ interrupted, end }: MemberAnswer): ReplyEnd | undefined => {
    if (!interrupted) return end;
    if (signal.reason === PROGRAM_END) return 'cut-off';
    return signal.reason === INTERRUPTION ? 'interrupted' : 'cancelled';
  };

  const hooks: CrewHooks = {
    onStatus: (agentId, status) => post('agent_status', { status, crewId, agentId }),
    onAgentStart({ agentId, name: agentName }) {
      startedAt = performance.now();
      post('crew_step_started', { agentId, agentName, taskDescription: '正在发言...', silent: true });
    },
    onAgentReply({ agentId, name: agentName }, answer) {
      const { text: output, interrupted, failure, steps, thinking } = answer;
      const speaker = { agentId, agentName };
      if (failure) post('crew_step_failed', { ...speaker, ...failure });
      post('crew_step_completed', {
        ...speaker,
        taskDescription: interrupted ? '发言被用户打断' : '发言',
        output,
        isManagerResponse: true,
        steps,
        thinking,
        durationMs: timeTaken(),
        end: endOf(answer),
        // The history must not call a failed speech completed.
        ...(failure && { silent: true }),
      });
    },

    onStepStart(step) {
      startedAt = performance.now();
      post('crew_step_started', step);
    },
    onStepCompleted(step, answer) {
      const { text, interrupted, steps, llmMs, llmCalls } = answer;
      const { taskDescription: _told, ...task } = step;
      const { agentId, stepIndex, stepTitle } = step;
      const output = text.slice(0, OUTPUT_CHARS);
      const end = endOf(answer);
      // A step without text gets no 'complete' unless its end is a model fault, and its segments
      // then stay until something else takes or clears them. The crew_step_completed below goes
      // out either way.
      if (output || isModelFault(end)) {
        const segments = takeTurnSegments(taskId, agentId);
        const work = { steps, llmMs, llmCalls, durationMs: timeTaken(), segments, end };
        // Sent in the member's name, while the other messages of the hooks come from the crew.
        post('complete', { response: output, crewId, stepIndex, ...work }, agentId);
      }
      const cause = end === 'cut-off' ? 'taskCutOff' : 'taskInterrupted';
      const title = interrupted ? t(`crew.${cause}`, { task: stepTitle }) : stepTitle;
      post('crew_step_completed', { ...task, stepTitle: title, output, end });
    },
    onStepFailed({ agentId, agentName }, failure) {
      post('crew_step_failed', { agentId, agentName, ...failure });
    },
  };

  return {
    post,
    hooks,
    close(): void {
      clearTurnSegments(taskId);
      keepTrying(() => endRunning(taskId));
    },
  };
}
