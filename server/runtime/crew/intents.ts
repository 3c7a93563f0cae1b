import { splitQuote } from '../../shared/rules/messages/chatMessage.ts';

/**
 * Words with which the user steers a crew. They count only in a message that says nothing else: "cancel" is a no,
 * "cancel the contract" is work, and what is neither yes nor no is for the crew to understand.
 */

const YES = `
  y|yes|yeah|yep|yup|yes we can|ok|okay|sure|sure thing|of course|certainly|absolutely|definitely|exactly|agreed|i agree
  go|go ahead|go for it|proceed|start|let's go|let's start|let's do it|let's do that|do it|do that|do so|please do
  fine|good|great|perfect|excellent|alright|all right|correct|confirm|confirmed|approved|no problem|no objections
  sounds good|sounds great|looks good|looks great|that's fine|that's good|that's right|that works
  sounds like a plan|works for me|that works for me|fine with me|fine by me
  make it a workflow|make it one|make a workflow|create a workflow|create the workflow
  turn it into a workflow|turn this into a workflow|turn this plan into a workflow|turn the plan into a workflow
  👍|👌|✅
  确认|好|好的|行|可以|可以的|没问题|确定|同意|就这么办|就这么定|就这样办|按计划|开始|执行|开始执行|好嘞|好咧|ok的|是的|是
  对|对的|嗯|嗯嗯|嗯好|哦了|成了|需要|收到|明白|照办|肯定的|当然|要|要的|做吧|照做|就这么做|好滴|好哒|制作|做成工作流|制作成工作流
`;

const NO = `
  no|nope|nah|no way|no need|not now|not yet|not necessary|don't|don't do it|don't do that|rather not|i'd rather not
  never mind|forget it
  👎|❌
  算了|算了算了|不要|不要了|不用|不用了|不必|不必了|别|罢了|拉倒|不|否|没门|免谈|不需要
  先不用|先不要|先不做|先别做|暂不|暂时不用|暂时不要|没必要
`;

/** These also end the work of the crew's jobs, */
const STOP = `
  stop|stop it|stop that|stop this|stop now|stop everything|stop working|stop the job|stop the work|stop the workflow
  cancel|cancel it|cancel that|cancel this|cancel the job|cancel the workflow|abort|abort it|abort the job|quit|exit
  停|停止|停掉|取消|撤销|中止|终止|不做了|别做了|停止工作|停止执行|停止任务|停止工作流|取消工作|取消任务|取消工作流
`;

/** and so do these, after which the user mostly lets it go on. */
const HOLD = `
  pause|pause it|pause the job|pause the workflow|hold on|hang on|wait|wait a moment|wait a minute|wait a second
  停一下|停下|停下来|等等|等一下|等一等|稍等|稍等一下|暂停|暂停一下|暂停工作|暂停执行|暂停工作流|打住
`;

const QUIET = `
  quiet|be quiet|silence|rest|take a rest|take a break|have a break|let's take a break
  stop talking|stop the discussion|pause the discussion|end the discussion|let's stop here|stop here|enough|that's enough
  one moment|just a moment|let's call it a day
  that's all|that's all for today|that's all for now|that's it for today|that's it for now|shut up
  休息|休息一下|休息下|休息会|休息会儿|休息一会|休息一会儿|歇会|歇会儿|歇一下|暂停讨论|停止讨论|结束讨论
  别说了|别聊了|别说话|不要说了|够了|安静|安静一下|到此为止|先到这里|先到这|先聊到这|先聊到这里|先这样|今天就到这|今天就到这里|闭嘴
`;

/** Said around it, they change nothing. */
const COURTESY = `
  please|thanks|thank you|thanks a lot|thank you very much|many thanks|for now|now|then|everyone|everybody|all|guys|team
  🙏|😊|🙂|😀|😄|❤|请|谢谢|谢谢你|谢谢你们|谢谢大家|谢谢各位|多谢|谢了|麻烦了|麻烦你|麻烦你们|辛苦了|大家辛苦了
`;
const BEFORE = 'oh|well|so|and|那|那就|那么|就|哦|大家|各位|我们|咱们|你们';
const BEFORE_QUIET = `${BEFORE}|ok|okay|alright|all right|嗯|好|好的|好了|行|行了|都|先|去|现在|暂时|一起`;
const BEFORE_YES = `${BEFORE}|yes|yeah|yep|ok|okay|sure|great|perfect|嗯|嗯嗯|好|好的|行|可以|是的|对|没问题|当然`;
const AFTER = '吧|啊|呀|哦|咯|啦|哈|嘛';
/** The colours in which a sign can be drawn. */
const SHADES = /[\u{1f3fb}-\u{1f3ff}\ufe0f]/gu;

const reads = {
  confirmation: reader(YES, BEFORE_YES),
  cancellation: reader(NO + STOP, `${BEFORE_QUIET}|no`),
  rest: reader(QUIET + HOLD, BEFORE_QUIET),
  stop: reader(STOP + HOLD, `${BEFORE_QUIET}|no`, NO + QUIET),
};

export const isConfirmation = (message: string): boolean => reads.confirmation(message);

export const isCancellation = (message: string): boolean => reads.cancellation(message);

/** Whether the crew is to fall silent for now. */
export const isRestIntent = (message: string): boolean => reads.rest(message);

/** Whether the jobs of the crew are to stop, too. */
export const isStop = (message: string): boolean => reads.stop(message);

/** Reads whether a message says one of the phrases, once or several times, and nothing else but those `beside` them. */
function reader(phrases: string, before: string, beside = ''): (message: string) => boolean {
  // With an end to how often, no message can make the search long.
  const saying = (...lists: string[]) =>
    new RegExp(
      `^(?:${anyOf(before, COURTESY)} *){0,4}${anyOf(...lists)}(?: *${anyOf(AFTER, COURTESY)}){0,4}$`,
      'u',
    );
  const said = saying(phrases);
  const fits = saying(phrases, beside);
  const addsNothing = new RegExp(`^(?:${anyOf(before, COURTESY)} *){1,4}$`, 'u');
  return message => {
    const clauses = clausesOf(splitQuote(message)?.text ?? message);
    const isMeant = clauses.some(clause => said.test(clause));
    return isMeant && clauses.every(clause => fits.test(clause) || addsNothing.test(clause));
  };
}

/** What stands between commas and full stops. A question mark stays, as a question is no answer. */
const clausesOf = (message: string): string[] =>
  message
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('’', "'")
    .replaceAll(SHADES, '')
    .split(/[.,!;:~…。、—–)\n-]/u)
    .map(clause => clause.trim().replaceAll(/\s+/g, ' '))
    .filter(Boolean);

/** Latin words end where the word ends; Chinese is written without spaces. */
function anyOf(...lists: string[]): string {
  const phrases = lists.flatMap(list => list.split(/[|\n]/)).map(phrase => phrase.trim());
  const ended = phrases.filter(Boolean).map(phrase => phrase + (/[a-z]$/.test(phrase) ? "(?![a-z'])" : ''));
  return `(?:${ended.join('|')})`;
}
