/*
 * Reads from a payload where the outside resources of an app are, and refuses the whole map for
 * one faulty entry. Whether a place exists or answers isn't tried.
 */
import { isAbsolute } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppRuntime } from '../../../shared/records/appRuntime.ts';
import { Refusal } from '../../../shared/refusal.ts';

const MAX_LENGTH = 4096;

/** Where the outside resources of the programs are on this machine; undefined leaves those that are stored. */
export function readBindings(
  bindings: unknown,
  runtime: AppRuntime | null,
): Record<string, string> | undefined {
  if (bindings === undefined) return undefined;
  // Null clears all bindings, unlike undefined.
  if (bindings === null) return {};
  if (!isRecord(bindings)) throw refusal('bindingsObject');
  const entries = Object.entries(bindings).map(([id, value]): [string, string] => {
    // readDraft calls this before the declaration is checked, so an entry of `external` may still
    // be empty.
    const resource = runtime?.external?.find(declared => declared?.id === id);
    if (!resource || typeof value !== 'string' || value.length > MAX_LENGTH) throw refusal('binding', id);
    const place = value.trim();
    if (place && resource.kind === 'project' && !isAbsolute(place)) throw refusal('projectBinding', id);
    if (place && resource.kind === 'api' && !/^https?:\/\//.test(place)) throw refusal('apiBinding', id);
    return [id, place];
  });
  // A place of nothing but spaces passes the checks above and is dropped here, which unbinds that
  // resource alone.
  return Object.fromEntries(entries.filter(([, place]) => place));
}

const refusal = (why: string, id?: string): Refusal =>
  new Refusal(400, t(`appAuthoring.${why}`, { id }), { code: 'INVALID_BINDING' });
