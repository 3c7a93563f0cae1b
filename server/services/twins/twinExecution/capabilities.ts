/*
 * Resolves a capability key in two places: the shell that the team shares, and the agent or job
 * bound to it on this device. Two of the lookups throw a coded refusal; findBinding answers null,
 * so a caller can leave the work to others.
 */
import { getJob } from '../../../models/job.ts';
import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { ShellCapability } from '../../../shared/records/twinShell.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { isLoginExpired, loginExpired } from '../companyRequest.ts';
import { bindings, requireTwin } from '../twinReplica/index.ts';

export function capabilityOf(twinId: string, key: string): ShellCapability {
  const { accessState, shell } = requireTwin(twinId);
  // Asked first, since an expired login would otherwise be reported as revoked access.
  if (accessState === 'revoked' && isLoginExpired()) throw loginExpired();
  if (accessState === 'revoked') {
    throw new Refusal(400, '该业务孪生已撤权，本机停止执行', { code: 'TWIN_ACCESS_REVOKED' });
  }
  // A twin without a shell ends in the same refusal as an unknown key.
  const capability = shell?.definition.capabilities?.find(each => each.key === key);
  if (!capability) {
    throw new Refusal(400, `壳中不存在能力：${key}`, { code: 'CAPABILITY_UNKNOWN', details: { key } });
  }
  return capability;
}

/** Who does it on this device, if they are still there. */
export function findBinding(twinId: string, key: string | null): CapabilityBinding | null {
  const binding = bindings(twinId).find(({ capabilityKey }) => capabilityKey === key);
  if (!binding) return null;
  // A binding can outlast its agent or job and then counts as none; no second binding for the key
  // is tried.
  const isThere = binding.itemType === 'agent' ? parseAgentMd(binding.itemId) : getJob(binding.itemId);
  return isThere ? binding : null;
}

export function bindingOf(twinId: string, key: string | null): CapabilityBinding {
  const binding = findBinding(twinId, key);
  if (binding) return binding;
  throw new Refusal(400, '本机尚未绑定该团队能力，请先完成本地能力绑定', {
    code: 'LOCAL_CAPABILITY_MISSING',
  });
}
