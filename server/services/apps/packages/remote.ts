import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { fetchTemplate, gallery } from '../../company/index.ts';
import { prepareImport } from './import/prepare.ts';

/** The apps that the company of the user offers; none without a company. */
export async function listRemoteApps(): Promise<unknown[]> {
  const { status, body } = await gallery.list('app').catch(error => {
    if (error instanceof Refusal && error.code === 'company_server_not_configured') {
      return { status: 200, body: null };
    }
    throw error;
  });
  const { templates, error, message } = isRecord(body) ? body : {};
  if (status !== 200) throw new Refusal(502, String(error ?? message ?? `HTTP ${status}`));
  return (Array.isArray(templates) ? templates : []).filter(
    template => isRecord(template) && (template.type === undefined || template.type === 'app'),
  );
}

/** Fetches one of them, for the user to decide about. */
export const prepareRemoteApp = (id: string) => fetchTemplate(id, prepareImport);
