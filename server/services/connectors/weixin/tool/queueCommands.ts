/*
 * Lists waiting messages and dead letters, and carries out what a user decides about them. The
 * decisions themselves are made in `repairs.ts` on `state.current`, and `state.save()` follows
 * only if nothing was refused. Changes to messages are turned down while a daemon runs, since it
 * holds the state in its own memory and would write over them. The retry policy belongs to the
 * settings and has no such check.
 */
import type { WeixinConnector } from '../connector.ts';
import { daemonOf } from '../otherWriter.ts';
import type { WeixinSettings, WeixinState } from '../records.ts';
import { attachPendingTask, discardMessage, retryMessage } from '../repairs.ts';
import type { Arguments, Outcome } from './output.ts';

const HOUR_MS = 60 * 60_000;

/**
 * The limit is given in milliseconds too: 24 hours become 86,400,000.
 */
export function policyOf({ pendingMaxAttempts, pendingMaxAgeHours }: WeixinSettings) {
  return {
    maxAttempts: pendingMaxAttempts,
    maxAgeHours: pendingMaxAgeHours,
    maxAgeMs: pendingMaxAgeHours * HOUR_MS,
  };
}

/**
 * Unlike `viewQueue`, this also lists notices. A message without a task has null for `taskId` and
 * `invokeState`.
 */
export const pendingSummary = ({ pending, tasks }: WeixinState) =>
  Object.entries(pending).map(([key, { attempts, blocked, lastError, lane, queuedAt }]) => {
    const { taskId = null, invokeState = null } = tasks[key] ?? {};
    return { key, attempts, blocked, lastError, lane, queuedAt, taskId, invokeState };
  });

/**
 * Leaves out the message itself but keeps discarded and dismissed letters, which `viewQueue`
 * hides.
 */
export const deadLetterSummary = ({ deadLetters }: WeixinState) =>
  Object.entries(deadLetters).map(([key, { message: _message, ...letter }]) => ({ key, ...letter }));

/** What waits, and what somebody has to decide about it. */
export function pendingCommand(
  folder: string,
  { settings, state }: WeixinConnector,
  args: Arguments,
): Outcome {
  // Only an empty command line means `list`; an option in first place is taken for an unknown
  // subcommand.
  const [command = 'list'] = args.words;
  const deadLetters = deadLetterSummary(state.current);
  switch (command) {
    case 'list':
      return {
        data: { pending: pendingSummary(state.current), deadLetters, policy: policyOf(settings.current) },
      };
    case 'dead':
      return { data: { deadLetters } };
    case 'policy':
      setPolicy(settings, args);
      return { data: { policy: policyOf(settings.current) } };
    case 'retry':
    case 'discard': {
      if (daemonOf(folder)) throw new Error('请先 stop，再修改队列；完成后 start。禁止运行中改写 state');
      const key = args.option('--key');
      if (!key) throw new Error(`${command} 需要 --key 消息键`);
      // Answering true keeps a task that has an id but no reply yet, so the message goes on with
      // that task instead of asking the agent anew.
      if (command === 'retry') retryMessage(state.current, key, () => true);
      else discardMessage(state.current, key, args.has('--yes'));
      state.save();
      return { data: { status: command === 'retry' ? 'requeued' : 'discarded' } };
    }
    default:
      throw new Error(`未知 pending 子命令: ${command}`);
  }
}

export function recoverCommand(folder: string, { state }: WeixinConnector, args: Arguments): Outcome {
  if (daemonOf(folder)) throw new Error('recover 写入状态前必须先 stop daemon，避免旧内存覆盖人工恢复');
  const [key, taskId] = [args.option('--key'), args.option('--task-id')];
  if (!key || !taskId) throw new Error('recover 需要 --key 消息键 --task-id 人工核对后的真实任务ID');
  // The id replaces any that the task had, and the task counts as accepted from then on. Where the
  // message has no task, one is put together from its record.
  attachPendingTask(state.current, key, taskId);
  state.save();
  return { data: { status: 'attached' } };
}

function setPolicy(settings: WeixinConnector['settings'], args: Arguments): void {
  const [attempts, hours] = [args.option('--max-attempts'), args.option('--max-age-hours')];
  // Both values are checked before either is set, so a wrong `--max-age-hours` doesn't leave a new
  // `--max-attempts` behind. An empty value becomes 0 and is refused.
  if (attempts !== undefined && !(Number.isInteger(Number(attempts)) && Number(attempts) >= 1)) {
    throw new Error('--max-attempts 必须是正整数');
  }
  // Fractions are allowed here: 0.5 means 30 minutes.
  if (hours !== undefined && !(Number(hours) > 0 && Number.isFinite(Number(hours)))) {
    throw new Error('--max-age-hours 必须是正数');
  }
  // Without either option the command only shows the policy, and nothing is saved.
  if (attempts === undefined && hours === undefined) return;
  if (attempts !== undefined) settings.current.pendingMaxAttempts = Number(attempts);
  if (hours !== undefined) settings.current.pendingMaxAgeHours = Number(hours);
  settings.save();
}
