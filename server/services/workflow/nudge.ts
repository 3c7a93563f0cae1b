/*
 * Writes the reminder for a step that its agent has left unfinished, sends it through the agent's
 * adapter and follows the turn that comes of it. The patrol counts the reminder before it calls
 * sendStepNudge, and puts the cause back when the answer is false, so that a later pass can try
 * again. The followed turn ends in dealWithTurns, so a reply to a reminder moves the run on like
 * any other.
 */
import { NUDGE_MAX } from '../../config.ts';
import { getJob } from '../../models/job.ts';
import { getStepsForJob } from '../../models/jobSteps.ts';
import { getWorkflowState } from '../../models/workflowState.ts';
import { findWorker } from './agents.ts';
import { type Assignment, followTurn, isCurrent, type NudgeCause } from './assignments.ts';
import { dealWithTurns } from './engine.ts';
import { buildStepMessageContent } from './prompt/stepPrompt.ts';
import { saidInstead } from './stepNotes.ts';

const CAUSES: Record<NudgeCause, string> = {
  maxIterations: '上一回合达到内部迭代上限被中止',
  loopBreaker:
    '上一回合因同一工具以相同参数反复调用被强制中止（疑似卡死循环）——请先检查已产出的结果，更换方法继续',
  length: '上一回合的输出达到长度上限被截断',
  truncated: '上一回合的输出被上游模型服务提前截断（流式响应中途结束），你最后写出的内容可能只有一半',
  stopped: '尚未完成就停止了',
  noVerdict: '没有给出能够识别的审核结果（review 一行应为“通过”或“驳回”）',
};

/**
 * Asks an agent to go on with a step whose last turn ended without a marker. The agent remembers nothing of that
 * turn, so it is told everything again. False when that can't be done, as for a job without steps.
 */
export async function sendStepNudge(assignment: Assignment, cause: NudgeCause): Promise<boolean> {
  const { jobId, executionId, agent, nudges } = assignment;
  const job = getJob(jobId);
  const steps = getStepsForJob(jobId);
  // Positions count from 1. Without a state the position is 0, so there is no step and the check
  // below gives up.
  const position = getWorkflowState(jobId)?.current_step ?? 0;
  const step = steps[position - 1];
  const worker = findWorker(agent);
  if (!job || !step || !worker.adapter) return false;

  const said = saidInstead(step);
  const place = `第 ${position}/${steps.length} 步「${step.title}」`;
  const content = `【系统续跑提示】你在执行工作「${job.title}」的${place}时，${CAUSES[cause]}。这是第 ${nudges}/${NUDGE_MAX} 次续跑提醒，达到上限后该工作将被判定为失败。

注意：本轮对话是一个全新的会话，你看不到之前的任何对话内容。你此前的进度只能从你的工作区文件和记忆系统中恢复——请先检查工作区里已经产出的文件，在此基础上继续，避免重复劳动。已经执行过的操作和用户的答复，也写在下面的要求里。${said && `\n\n你上一回合写道：\n\n${said}`}

如需查询该工作的步骤状态，可调用 get_job_steps 工具，工作 ID 为：
${jobId}
（传给工具的 job_id 参数就是上面这串 ID 本身，不要加 "job-" 前缀。）

──────── 以下为该步骤的完整要求 ────────

${await buildStepMessageContent({ job, steps, position, executionId }, worker)}

【续跑提示】如果你实际上已经完成了该步骤的全部要求，无需重做，直接在回复末尾发出上面的完成标记即可。`;
  // Building the prompt takes time in which the run may have ended or moved on; a message sent
  // then would ask for work that is no longer wanted.
  if (!isCurrent(assignment)) return false;
  const answer = await worker.adapter.send(worker.agentId, { content, jobId });
  if (!answer.success) return false;
  // Without a task id there is no turn to follow, yet the message counts as sent.
  if (answer.taskId) followTurn(assignment, answer.taskId, dealWithTurns(assignment));
  return true;
}
