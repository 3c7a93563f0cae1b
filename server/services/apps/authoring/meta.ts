import type { AppInput, AppMeta } from '../../../shared/records/apps.ts';
import { readInputs } from '../manifest/index.ts';
import { refusedOf } from '../permissions/index.ts';
import { credentialKeys, keepCredentials } from './credentials.ts';
import { type AuthoringPayload, type Draft, permissionsOf, verificationOf } from './draft.ts';
import { grantsForSave } from './grants.ts';

/**
 * The record of an app after a save. Page, programs, permissions and checks are replaced as a whole, the others only if
 * they were sent; members that nobody here knows stay.
 */
export function savedMeta(stored: AppMeta, draft: Draft, payload: AuthoringPayload): AppMeta {
  const { ui, runtime, bindings } = draft;
  const permissions = permissionsOf(draft);
  const meta: AppMeta = {
    ...stored,
    ui: ui?.type ? ui : undefined,
    runtime: runtime ?? undefined,
    verification: verificationOf(draft),
    permissions,
    granted: grantsForSave(permissions, stored, payload),
    refused: refusedOf(stored),
    runtimeBindings: runtime ? (bindings ?? stored.runtimeBindings) : undefined,
  };
  if (typeof payload.title === 'string' && payload.title.trim()) meta.title = payload.title.trim();
  for (const name of ['icon', 'tagline', 'themeColor', 'buttonText'] as const) {
    if (payload[name] !== undefined) meta[name] = String(payload[name] ?? '');
  }
  for (const name of ['containerLibraries', 'containerKbDocs'] as const) {
    const ids = payload[name];
    if (ids !== undefined) meta[name] = Array.isArray(ids) ? ids.map(String) : [];
  }
  const known = stored.inputs ?? [];
  const inputs = payload.inputs === undefined ? stored.inputs : readInputs(payload.inputs);
  const keys = credentialKeys(meta);
  if (inputs) meta.inputs = keepCredentials(inputs, known, credentialKeys(stored), keys);
  // Whoever writes other fields anew needn't know that a key is kept in one.
  const isLost = (input: AppInput) =>
    keys.has(input.key) && !meta.inputs?.some(({ key }) => key === input.key);
  const lost = known.filter(isLost);
  if (lost.length > 0) meta.inputs = [...(meta.inputs ?? []), ...lost];
  return meta;
}
