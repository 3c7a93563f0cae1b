/*
 * Checks which messages steer a crew and which are work for it. One table lists messages by the
 * meaning they must have, and each is read by three of the readers at once; a second table tells
 * which messages also stop the jobs.
 */
import { expect, test } from 'vitest';
import { quoteMessage } from '../../shared/rules/messages/chatMessage.ts';
import { isCancellation, isConfirmation, isRestIntent, isStop } from './intents.ts';

/**
 * Each key is the exact result expected for its messages, and `is work` stands for no meaning at
 * all. Many of those begin with a steering word, such as "Stop sending reminders", or end in a
 * question mark, such as "Ok?", and still must not count.
 */
const MEANT = {
  confirms: `
    OK | yes | Yes. | Yes, please. | Yes please! | Sure, go ahead | sure thing, thanks | Okay great, let’s do it! | Go for it :)
    That works for me | Sounds good. Thank you! | Yes, make it a workflow | Yes please, turn this plan into a workflow | 👍🏽 | Ok 👌
    好的 | 好的。 | 好的，谢谢 | 好的谢谢！ | 可以，开始吧 | 可以开始吧 | 没问题啊 | 嗯嗯，好的呀～ | 行，就这么办。 | 是的，需要 | ok的 | 对对 | 好，制作成工作流吧
    那就开始吧 | 同意！辛苦了 | 需要。 | Please do! | Sounds like a plan. | 就这么做吧`,
  cancels: `
    stop | Stop it | Stop, please. | No | No, thank you. | no thanks! | Not now, thanks | OK, cancel that | Never mind. | Please don't
    取消 | 取消吧。 | 不用了，谢谢！ | 算了算了 | 不 | 先不用，谢谢 | 停！ | 好了，停 | 那就算了吧`,
  rests: `
    休息一下 | 我们都休息一下吧 | 大家先休息吧，辛苦了 | 暂停。 | 好了，别说了 | 今天就到这里吧，谢谢大家！ | 安静！ | 停下来！ | 等一下 | 大家先别说话
    Quiet, please. | OK, that's enough for now | Let's take a break, everyone | Wait a moment, please. | Pause | Thank you, that's all. | Thanks all, that's all for today!`,
  'is work': `
    Cancellation of contract no. 4711: please translate the letter into French. | Cancel the order of Mr. Miller
    Stop sending reminders to paying customers | stopwatch | Stop? | No. 4711 is still open, who takes it? | Now | No idea, ask Ben
    Yes, but leave out the second step | Yes or no? | Yesterday's figures, please | Ok? | OK, who writes the letter?
    Go through the list again | Good morning | Great Britain | Start with the offer | Sure, and add a review | Thanks | Please
    Rest of the world: which countries are missing? | Pause the campaign in May | Wait for the answer of the bank, then write | Wait a moment longer before you send it
    No, go ahead | "Yes" | Don't stop | 🎉
    “休息”怎么翻译？ | 休息的时间表我们明天再一起来讨论吧 | 我们来谈谈怎样让客户在周末也能好好休息 | 暂停服务通知怎么写 | 取消订单 4711，并通知客户
    停止供货的邮件请翻译成英文 | 别停 | 不停地改 | 不错 | 不用谢 | 不是 | 要不要加一步审核 | 好的，但是第二步换成小李 | 好吗？ | 可以吗 | 需要确认
    需要三个版本 | 开始写第一章 | 对比两个方案 | 是不是太贵了 | 行程怎么安排 | 等等我们的客户 | 够了吗？ | 要点是什么 | 先不写结尾 | 大家 | 谢谢`,
};
/**
 * A bar and a line break both part two messages, so no sample can contain either.
 */
const cases = Object.entries(MEANT).flatMap(([meaning, messages]) =>
  messages
    .split(/[|\n]/)
    .map(message => message.trim())
    .filter(Boolean)
    .map(message => ({ message, meaning })),
);

test.each(cases)('$message: $meaning', ({ message, meaning }) => {
  // Read bare and then as the answer to a quote. The quoted text holds "Yes or no?" and must not
  // change the meaning, so only the user's own words may be read.
  for (const text of [
    message,
    quoteMessage('Ann', '> Shall it become a workflow? Yes or no?\n> 好吗', message),
  ]) {
    // All three are asked, so a message with two meanings fails as well. "OK, cancel that" must
    // give `cancels` alone: "ok" is a yes, but the clause after it fits no confirmation.
    const meanings = [
      isConfirmation(text) && 'confirms',
      isCancellation(text) && 'cancels',
      isRestIntent(text) && 'rests',
    ];
    // Two meanings would be joined to a text like `confirms,cancels`, which equals no key.
    expect(meanings.filter(Boolean).join() || 'is work').toBe(meaning);
  }
});

// Stopping jobs is not the same as refusing or asking for silence: "No" and "Quiet, please" leave
// them running. In "No, stop!" the "no" is merely allowed beside the "stop" that decides.
test.each([
  [
    true,
    'Stop | Stop! | stop it, please | Stop the job | No, stop! | Stop, that’s enough | Cancel it | Wait! | Hold on',
  ],
  [true, '停 | 停止！ | 停下来 | 取消 | 先暂停一下 | 别做了 | 等一下！ | 停止工作流 | 够了，停'],
  [
    false,
    'No | No, thanks | Not now | Never mind | Quiet, please | Let’s take a break | Stop talking | One moment | That’s all for today',
  ],
  [
    false,
    '不 | 不用了 | 算了 | 休息一下 | 别说了 | 停止讨论 | Stop sending reminders | 取消订单 4711 | Stop?',
  ],
])('ends the jobs of a crew (%j): %s', (isMeant, messages) => {
  // The message stands on both sides so that a failure shows which one was misread.
  for (const message of messages.split(' | ')) expect([message, isStop(message)]).toEqual([message, isMeant]);
});
