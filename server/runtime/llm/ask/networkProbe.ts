import { fetchOutside } from '../../../shared/outside/index.ts';
import { loadCompanyServerConfig } from '../../../storage/settings/index.ts';

const PROBE_TIMEOUT_MS = 5000;

/**
 * Whether the network works, asked beside a stream that has gone silent: the company server answers, or,
 * without one, the server of the model. Any HTTP answer counts.
 */
export async function probeNetwork(modelBaseUrl: string): Promise<boolean> {
  const companyServer = loadCompanyServerConfig()?.serverUrl?.replace(/\/$/, '');
  try {
    const response = await fetchOutside(
      companyServer ? `${companyServer}/health` : new URL(modelBaseUrl).origin,
      {
        redirect: 'manual',
        signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
      },
    );
    await response.body?.cancel();
    return true;
  } catch {
    return false;
  }
}
