import type { ImportChoices, PreparedImport } from '../../../server/shared/records/mapPackages.ts';
import type { ShellRelease } from '../../../server/shared/records/twinShell.ts';
import { downloadPackage, uploadFile } from './files.ts';
import { fromCompany } from './fromCompany.ts';
import { PATIENT, request, url } from './request.ts';

const NAMELESS = 'business-twin.vnxmap';

export interface Audience {
  scope: string;
  teamIds: string[];
}

export interface Publication {
  version: string;
  /** Of a business that is new to the team; its own when missing. */
  name?: string;
  /** The team's business that gets a new version. */
  twinId?: string;
  /** Stays as it is when missing. */
  audience?: Audience;
}

/** Businesses that leave the workbench, as files or for a team, and those that come. */
export const mapPackagesApi = {
  getMapBusinessShell: (id: string, version = '1.0.0') =>
    request<{ release: ShellRelease }>('GET', url`/api/map/businesses/${id}/shell?version=${version}`),

  exportMapBusiness: (id: string, options: { version: string }) =>
    downloadPackage(url`/api/map/businesses/${id}/export`, NAMELESS, options),
  exportTeamTwin: (twinId: string) => downloadPackage(url`/api/team-twins/${twinId}/export`, NAMELESS, {}),
  /** What the company has taken must not be told as a failure: the next try would make another business. */
  publishMapBusiness: (id: string, publication: Publication) =>
    fromCompany(
      request<{ twin?: { id: string } }>(
        'POST',
        url`/api/map/businesses/${id}/publish`,
        publication,
        PATIENT,
      ),
    ),

  importMap: (file: File) => uploadFile<PreparedImport>('/api/map/import', file),
  importMapConfirm: (tmpDir: string, choices: ImportChoices) =>
    request<{ businessId: string }>('POST', '/api/map/import/confirm', { tmpDir, choices }, PATIENT),
};
