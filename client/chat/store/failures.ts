import type { NamedFailure } from '../../../server/shared/records/chat.ts';
import { friendlyError } from '../../shared/api/request.ts';
import type { ChatMessage } from './records.ts';

/** What went wrong, in the language of the page where it has words for it, and what helps against it. */
export function explainFailure(
  said: string,
  { code, details }: NamedFailure = {},
): Pick<ChatMessage, 'text' | 'action'> {
  const text = friendlyError({ message: said, data: { ...details, code } });
  return { text, ...(code === 'NO_MODEL' && { action: 'add-model' }) };
}
