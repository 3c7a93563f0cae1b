/**
 * Explains in Chinese why a trigger did not wake its agent or has been paused. The daily limit has
 * two texts, since the consequences differ: events wait and intervals pause until midnight, while
 * reminders that fall due are put off to the next day.
 */
export default {
  circuitBreakerPaused:
    '触发器「{description}」已连续失败 {count} 次，已自动暂停。请检查该 Agent 的模型通道或触发器配置，然后在钩子面板中手动恢复。最近一次错误：{error}',
  orphaned:
    '触发器「{description}」已暂停：它等待的对象已被删除。可在触发器面板中删除它，或让 Agent 重新注册。',
  interrupted: '后端重启，这次唤醒没有完成。',
  limitReached: {
    events:
      'Agent「{agent}」今天已被事件和间隔触发器唤醒 {count} 次，达到每日上限。午夜之前，事件会先等待，间隔触发暂停；每天和每周的定时照常进行。',
    reminders:
      'Agent「{agent}」今天已被一次性提醒唤醒 {count} 次，达到每日上限。午夜之前到点的提醒会等到明天。',
  },
  missed:
    '触发器「{description}」原定在 {time} 触发，但当时无法唤醒 Agent（例如电脑在休眠），因此错过了，不会再补发。',
  givenUp:
    'Agent 处理触发器「{description}」唤醒的事情时，已经 {count} 次中途被打断，因此不再重复唤醒。请看看它做到了哪一步。',
};
