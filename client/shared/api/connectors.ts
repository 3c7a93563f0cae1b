import type { ConnectorStatus, QueueView } from '../../../server/shared/records/connectors.ts';
import { requestBlob } from './files.ts';
import { type RequestOptions, request, url } from './request.ts';

/** An official tool is downloaded, and a login waits for somebody in a browser. */
const SLOW: RequestOptions = { timeoutMs: 600_000 };

export interface CliUpdate {
  current: string | null;
  latest: string;
  updateAvailable: boolean;
}

/** What the answer to an action may be: the connector as it is then, or nothing but its success. */
type Changed = Partial<ConnectorStatus>;

/** The chat platforms on which people reach the agents. */
export const connectorsApi = {
  getConnectors: () => request<{ connectors: ConnectorStatus[] }>('GET', '/api/connectors'),
  startConnector: (id: string) => request<Changed>('POST', url`/api/connectors/${id}/start`, {}),
  stopConnector: (id: string) => request<Changed>('POST', url`/api/connectors/${id}/stop`, {}),
  beginConnectorLogin: (id: string) => request<Changed>('POST', url`/api/connectors/${id}/login`, {}),
  /** `code`: the digits that the phone shows. */
  pollConnectorLogin: (id: string, code?: string) =>
    request<Changed & { qrRefreshed?: boolean }>('POST', url`/api/connectors/${id}/login/poll`, { code }),
  completeConnectorLogin: (id: string) =>
    request<Changed>('POST', url`/api/connectors/${id}/login/complete`, {}, SLOW),
  cancelConnectorLogin: (id: string) => request<Changed>('POST', url`/api/connectors/${id}/login/cancel`, {}),
  logoutConnector: (id: string) => request<Changed>('POST', url`/api/connectors/${id}/logout`, {}),
  getConnectorQr: (id: string) => requestBlob(url`/api/connectors/${id}/qr`),

  installConnectorCli: (id: string, version?: string) =>
    request<Changed>('POST', url`/api/connectors/${id}/install`, { version }, SLOW),
  checkConnectorUpdate: (id: string) => request<CliUpdate>('GET', url`/api/connectors/${id}/update`),
  rollbackConnectorCli: (id: string) => request('POST', url`/api/connectors/${id}/rollback`, {}, SLOW),

  getConnectorQueue: (id: string) => request<{ queue: QueueView }>('GET', url`/api/connectors/${id}/queue`),
  operateConnectorQueue: (
    id: string,
    key: string,
    operation: { action: 'retry' | 'discard' | 'recover'; confirm: true; taskId?: string },
  ) => request('POST', url`/api/connectors/${id}/queue/${key}`, operation),
  clearConnectorDeadLetters: (id: string) =>
    request('DELETE', url`/api/connectors/${id}/queue`, { confirm: true }),
};
