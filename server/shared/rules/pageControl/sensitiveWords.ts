/** What stands on buttons that send, buy or delete something. */
export const SENSITIVE_WORDS = [
  '提交',
  '发布',
  '支付',
  '付款',
  '删除',
  '移除',
  '购买',
  '下单',
  '确认',
  '发送',
  '保存',
  'submit',
  'publish',
  'pay',
  'checkout',
  'delete',
  'remove',
  'purchase',
  'order',
  'confirm',
  'send',
  'post',
  'save',
];

/** Whether a label has one of the words anywhere, so that rather too much is asked about than too little. */
export function soundsSensitive(label: string): boolean {
  const text = label.toLowerCase();
  return SENSITIVE_WORDS.some(word => text.includes(word));
}
