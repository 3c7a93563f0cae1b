import { getInstanceId } from '../companyServer.ts';
import { proxyToCompanyServer, type RelayAnswer, templatePath } from './relay.ts';

/** What the company offers its members, and what this workbench has taken of it. */
export const gallery = {
  list: (type?: string): Promise<RelayAnswer> =>
    proxyToCompanyServer(`/api/templates${type ? `?type=${encodeURIComponent(type)}` : ''}`),
  read: (id: string) => proxyToCompanyServer(templatePath(id)),
  importSummary: () => proxyToCompanyServer(`/api/templates/import-summary?${instance()}`),
  importStatus: (id: string) => proxyToCompanyServer(templatePath(id, `/import-status?${instance()}`)),
  /** Without the name of this workbench, nothing would count as imported here. */
  logImport: (id: string, record: Record<string, unknown>) =>
    proxyToCompanyServer(templatePath(id, '/import-log'), 'POST', {
      ...record,
      instance_id: record.instance_id || getInstanceId(),
    }),
};

const instance = () => `instance_id=${encodeURIComponent(getInstanceId())}`;
