import type { PreparedImport } from '../../../server/shared/records/appPackages.ts';
import { fromCompany } from './fromCompany.ts';
import { PATIENT, request, url } from './request.ts';

/** As the company has it: any of it may be missing, or a text in the place of data. */
export interface TemplateRecord {
  id: string;
  type: string;
  name: string;
  [member: string]: unknown;
}

interface TemplateList {
  templates?: TemplateRecord[];
  /** The categories of each type in their order. */
  category_order?: Record<string, string[]>;
  upgrade_hint?: { latest?: string };
}

/** How often a template was imported on this installation, and when last. */
export interface ImportCount {
  count: number;
  last_import?: string;
}

/** What the user's company offers. */
export const templatesApi = {
  getTemplates: () => fromCompany(request<TemplateList>('GET', '/api/templates')),
  getTemplate: (id: string) =>
    fromCompany(request<{ success?: boolean; template?: TemplateRecord }>('GET', url`/api/templates/${id}`)),
  getTemplateImportSummary: () =>
    request<{ imports?: Record<string, ImportCount> }>('GET', '/api/templates/import-summary'),
  recordTemplateImport: (
    id: string,
    record: { instance_id: string; template_name: string; template_type: string },
  ) => request('POST', url`/api/templates/${id}/import-log`, record),

  /** Mini apps have a list of their own. */
  getRemoteApps: () => fromCompany(request<{ packages?: TemplateRecord[] }>('GET', '/api/apps/remote')),

  // What is large takes the time that it needs.
  importDocTemplate: (id: string) =>
    fromCompany(request<{ id: string }>('POST', url`/api/templates/${id}/import`, undefined, PATIENT)),
  importRemoteApp: (id: string) =>
    fromCompany(request<PreparedImport>('POST', url`/api/apps/remote/${id}/import`, {}, PATIENT)),
  importLibraryTemplate: (id: string, conflict?: 'overwrite') =>
    fromCompany(request('POST', url`/api/templates/${id}/import-library`, { conflict }, PATIENT)),
};
