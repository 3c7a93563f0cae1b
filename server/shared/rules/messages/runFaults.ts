/**
 * What the record of a run says when nobody has said anything about it. Records keep the words of their time: when they
 * change, the former ones go behind the new ones.
 */
const WORDS = {
  interrupted: ['Execution interrupted by server restart'],
  closeoutInterrupted: ['Worker handoff interrupted by server restart'],
  noReport: ['Worker reply missing a valid NODE_CLOSE confirmation'],
  noAgent: ['return Worker no longer exists'],
  error: ['Worker error'],
  cancelled: ['Worker cancelled'],
  // The members of a team read these on devices of other versions, too.
  workInterrupted: ['执行中断：本机在执行期间退出'],
  workFailed: ['执行失败'],
  rowChanged: ['执行期间业务行已被其他成员修改，请核对结果后再写回'],
  workCancelled: ['用户取消执行'],
  loginExpired: ['你在公司的登录已过期，请重新登录'],
  accessRevoked: ['该业务孪生已撤权，本机停止执行', '该业务孪生已撤权，本机保留只读副本与待同步出站'],
  noText: ['执行没有返回文本输出'],
  noOutput: ['执行没有返回可用于字段映射的输出'],
  noObject: ['执行输出必须是 JSON 对象'],
};
type RunFault = keyof typeof WORDS;

export const RUN_FAULTS = Object.fromEntries(
  Object.entries(WORDS).map(([fault, [now]]) => [fault, now]),
) as Record<RunFault, string>;

/** For which the page has words of its own. */
export const readRunFault = (stored: string): RunFault | undefined =>
  (Object.keys(WORDS) as RunFault[]).find(fault => WORDS[fault].includes(stored));

/** The answer lacks what belongs into a field. */
export const missingOutput = (name: string): string => `执行输出缺少字段：${name}`;
export const readMissingOutput = (stored: string): string | undefined =>
  /^执行输出缺少字段：(.+)$/s.exec(stored)?.[1];

/** Why a run doesn't get the knowledge that it must have; the former words go behind the new ones here, too. */
const KNOWLEDGE = {
  noSources: ['returned no usable sources'],
  noRoom: ['cannot fit one complete source within the knowledge budget'],
};
type KnowledgeFault = keyof typeof KNOWLEDGE;

const missing = (ref: string, why: string) => `Required knowledge ${ref} ${why}`;
const MISSING = new RegExp(
  missing('(.+?) \\([^)]*\\)', `(${Object.values(KNOWLEDGE).flat().join('|')})`),
  'g',
);

/** `ref` ends with an id in brackets. */
export const knowledgeFault = (ref: string, fault: KnowledgeFault): string =>
  missing(ref, KNOWLEDGE[fault][0]!);

/** Tells these faults in other words wherever a text names them; it may name several. */
export const retellKnowledgeFaults = (
  text: string,
  tell: (fault: KnowledgeFault, name: string) => string,
): string =>
  text.replace(MISSING, (_, name: string, why: string) =>
    tell(KNOWLEDGE.noRoom.includes(why) ? 'noRoom' : 'noSources', name),
  );

/** The code with which a job isn't started that runs already. */
export const JOB_IN_PROGRESS = 'JOB_IN_PROGRESS';
