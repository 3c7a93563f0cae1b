import { CONNECTION_ERROR } from '../../../server/shared/rules/messages/connectionError.ts';
import { translate as t } from '../i18n.ts';
import { RequestError, textOfCode } from './request.ts';

/**
 * The company's own words for a failure come through. Those that the page has for a status are about this workbench: the
 * company's 401 has nothing to do with the API key.
 */
export async function fromCompany<Answer>(answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError) || !error.status || textOfCode(error.data?.code)) throw error;
    const { status, data } = error;
    const words = data?.message || data?.error || `HTTP ${status}`;
    throw new RequestError(companyFault(words), { status, data });
  }
}

/** What went wrong with the company, also where it has said no more than a status, or nothing. */
export const companyFault = (words: string): string =>
  words.startsWith(CONNECTION_ERROR)
    ? t('failure.code.company_server_unreachable')
    : words.replace(/^HTTP (\d+)$/, (_all, status) => t('failure.company', { status }));
