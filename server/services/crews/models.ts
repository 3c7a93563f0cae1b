import { ensureProxy, releaseProxy, viaDirect, viaProxy } from '../../runtime/llmProxy/index.ts';
import { unlessAborted } from '../../shared/unlessAborted.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { resolveLlm } from '../llm/index.ts';

/** The models of a crew's members, through one hold on the gateway for the whole run, or else directly. */
export async function openModels(signal: AbortSignal) {
  const gateway = ensureProxy().catch(error => {
    console.warn('[NodeCrewRunner] No model gateway, models are called directly:', (error as Error).message);
    return null;
  });
  const release = () => void gateway.then(releaseProxy);
  const lease = await unlessAborted(gateway, signal).catch(reason => {
    release();
    throw reason;
  });
  return {
    lease,
    modelOf(agentId: string) {
      const entry = resolveLlm(parseAgentMd(agentId));
      return lease ? viaProxy(entry, lease) : viaDirect(entry);
    },
    [Symbol.dispose]: release,
  };
}
