// Words with which the user steers a discussion. They count only as the whole message, or where it is said.

const CONFIRM_WORDS = words(`
  确认 ok yes 好 好的 行 可以 没问题 go proceed sure 确定 同意 就这么办 按计划 开始 执行 开始执行 开始吧 执行吧
  好嘞 好咧 ok的 确认吧 确定吧 是的 是 对 对的 嗯 嗯嗯 哦了 成了 没问题啊 没问题吧 可以啊 可以吧 行啊 行吧 需要
  好的呀 好呀 可以呀 没问题呀 好咯 可以咯 没问题咯 收到 明白 照办 肯定的 当然 要 嗯好
`);

const CANCEL_WORDS = words(`
  取消 cancel abort stop 算了 不要 不做了 别做了 quit exit no 不用了 不要了 算了算了 取消吧 停 停止 别 罢了 拉倒
  撤销 不 否 没门 免谈 不需要 不用 先不用 暂不 暂时不用
`);
const CANCEL_PREFIXES = ['取消', 'cancel', 'abort', 'stop ', 'quit ', 'exit ', '停止', '先不', '暂不'];

const REST_WORDS = words(`
  休息 休息一下 休息下 大家休息 都休息 休息吧 先休息 去休息 停一下 先停一下 暂停 暂停讨论 别说了 别聊了 安静 打住
  到此为止 先到这里 先聊到这 先这样 今天就到这 闭嘴
`);
const REST_PREFIXES = ['休息', '暂停', '别说了', '别聊了', '打住', '到此为止'];
/** Enough anywhere in a short message. */
const REST_KEYWORDS = [...REST_PREFIXES, '安静', '闭嘴'];
const SHORT_MESSAGE = 12;

export function isConfirmation(message: string): boolean {
  return CONFIRM_WORDS.has(plain(message));
}

export function isCancellation(message: string): boolean {
  const text = plain(message);
  return CANCEL_WORDS.has(text) || CANCEL_PREFIXES.some(prefix => text.startsWith(prefix));
}

/** Whether the crew is to fall silent for now. */
export function isRestIntent(message: string): boolean {
  const text = plain(message);
  return (
    REST_WORDS.has(text) ||
    REST_PREFIXES.some(prefix => text.startsWith(prefix)) ||
    (text.length <= SHORT_MESSAGE && REST_KEYWORDS.some(keyword => text.includes(keyword)))
  );
}

const plain = (message: string) => message.trim().toLowerCase();

function words(list: string): Set<string> {
  return new Set(list.trim().split(/\s+/));
}
