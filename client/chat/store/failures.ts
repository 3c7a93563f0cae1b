import type { RequestError } from '../../shared/api/request.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { ChatMessage } from './records.ts';

/** What the backend says in one language, and the text of the page that says the same. */
const FIXED: [RegExp, string][] = [
  [/未配置大模型，请先在设置中添加模型$/, 'noModel'],
  [/当前对话上下文超出模型限制（约 (\d+) tokens）。请开启新对话或缩短输入内容。$/, 'windowFull'],
  [/上下文恢复未完成，未执行任何后续业务工具：/, 'noReview'],
];

/** What went wrong, in the language of the page, and what helps against it. */
export function explainFailure(text: string): Pick<ChatMessage, 'text' | 'action'> {
  const [words, key] = FIXED.find(([known]) => known.test(text)) ?? [];
  if (!words) return { text };
  return {
    text: text.replace(words, (_, limit) => t(`failure.${key}`, { limit })),
    action: key === 'noModel' ? 'add-model' : undefined,
  };
}

/** Why a message could not be sent. What it says is refused only for its length. */
export function explainRefusal(error: Error): string {
  const faults: { field: string }[] = (error as RequestError).data?.details ?? [];
  return faults.some(({ field }) => field === 'content') ? t('failure.tooLong') : error.message;
}
