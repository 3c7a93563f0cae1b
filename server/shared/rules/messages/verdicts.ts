export type Verdict = 'pass' | 'fail';
export type StepEnd = 'complete' | 'error';

const ENDS: Record<string, StepEnd> = {
  complete: 'complete',
  completed: 'complete',
  success: 'complete',
  done: 'complete',
  完成: 'complete',
  已完成: 'complete',
  成功: 'complete',
  error: 'error',
  failed: 'error',
  failure: 'error',
  失败: 'error',
  出错: 'error',
  错误: 'error',
};

const REVIEWED = '(?:审核|评审|审查|复核)?(?:结果为?)?';
const WHO = '(?:(?:i|we|it|this|the \\w+) )?(?:(?:is|was|has|has been) )?';
const PASSED = [
  new RegExp(`^${REVIEWED}(?:已|予以|一致|全部)?(?:通过|合格|批准|同意)了?$`),
  new RegExp(`^${WHO}(?:pass(?:e[ds])?|approved?|accept(?:ed)?)(?: it| this)?$|^ok(?:ay)?$`),
];
const FAILED = [
  new RegExp(
    `^${REVIEWED}(?:[不未没][予能获有被]?(?:通过|合格|批准|同意)|(?:予以|已|被)?(?:驳回|拒绝|退回|打回|否决))`,
  ),
  new RegExp(`^${WHO}(?:reject|fail|declin|disapprov|refus)`),
  /^(?:需要?|请).{0,4}修改/,
  /^(?:\w+ ){0,3}(?:not|cannot|\w+n't) (?:yet |be |been )*(?:pass|approv|accept)/,
  /^(?:needs?|requests?|requires?) (?:\w+ )?(?:changes?|revisions?|rework|corrections?)/,
  /^(?:changes?|revisions?|corrections?) (?:needed|required|requested)/,
];
const DOUBTED =
  /^(?:但|不过|除非|如果|若|前提|有条件|but|however|except|unless|if|provided|once|after|subject)(?![a-z])/;

/** How an agent says that its step has ended; null when that isn't clear. */
export function readStepEnd(words: string | undefined): StepEnd | null {
  return ENDS[phrasesOf(words)[0] ?? ''] ?? null;
}

/** What a review has decided, as models like to word it. A verdict with a reservation isn't clear: that is null, too. */
export function readVerdict(words: string | undefined): Verdict | null {
  const phrases = phrasesOf(words);
  const hasPassed = saysAnyOf(phrases, PASSED);
  const hasFailed = saysAnyOf(phrases, FAILED);
  if (hasPassed === hasFailed) return null;
  if (hasFailed) return 'fail';
  return saysAnyOf(phrases, [DOUBTED]) ? null : 'pass';
}

const saysAnyOf = (phrases: string[], patterns: RegExp[]): boolean =>
  phrases.some(phrase => patterns.some(pattern => pattern.test(phrase)));

/** What stands between signs and markup, which mean nothing here. */
function phrasesOf(words = ''): string[] {
  const signs = /[^\p{L}\p{N}' ]+/u;
  const phrases = words.toLowerCase().replaceAll('’', "'").split(signs);
  return phrases.map(phrase => phrase.trim()).filter(Boolean);
}
