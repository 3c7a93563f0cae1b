import type { ComponentStatus } from '../../../server/shared/records/appPrograms.ts';
import type { AppUi } from '../../../server/shared/records/apps.ts';
import { url } from '../../shared/api/request.ts';

/**
 * Where the page of an app may go in its frame, as sources of a policy. Null for an app that is a website itself, which
 * may lead through others, such as a login.
 */
export function ownPlace(
  appId: string,
  ui: AppUi,
  address: string,
  programs: Pick<ComponentStatus, 'port'>[] = [],
): string | null {
  if (ui.type === 'web' && ui.source === 'remote') return null;
  const { origin, port } = new URL(address, location.href);
  if (ui.type === 'web' && ui.source === 'runtime') {
    const ports = new Set([Number(port), ...programs.flatMap(program => program.port ?? [])]);
    return [...ports].map(own => `http://127.0.0.1:${own}/ http://localhost:${own}/`).join(' ');
  }
  const files = [url`/app-runtime/${appId}/`, url`/api/apps/${appId}/bridge/fs-file`];
  const pages = ui.type === 'composed' ? ['/vnxapp-runtime/composed.html'] : [];
  return [...files, ...pages].map(path => origin + path).join(' ');
}
