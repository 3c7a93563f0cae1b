import type { RequestError } from '../../shared/api/request.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { ChatMessage } from './records.ts';

/** The first failure of a new user. The backend has one sentence for it, whatever the language. */
const NO_MODEL = '未配置大模型，请先在设置中添加模型';

/** What went wrong, in the language of the page, and what helps against it. */
export function explainFailure(text: string): Pick<ChatMessage, 'text' | 'action'> {
  if (!text.endsWith(NO_MODEL)) return { text };
  return { text: text.slice(0, -NO_MODEL.length) + t('failure.noModel'), action: 'add-model' };
}

/** Why a message could not be sent. What it says is refused only for its length. */
export function explainRefusal(error: Error): string {
  const faults: { field: string }[] = (error as RequestError).data?.details ?? [];
  return faults.some(({ field }) => field === 'content') ? t('failure.tooLong') : error.message;
}
