/*
 * Checks the outside resources that an app lists: web APIs and project folders. Faults go to
 * `report` and nothing is returned, so one call can tell several. Each entry first needs an id of
 * the right form; then its `kind` picks the check that looks at its other fields.
 */
import { isAbsolute } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import { RUNTIME_ID } from '../../../shared/rules/appForms.ts';
import type { Report } from '../faults.ts';

/** Stands for a value that is only known where the app runs. */
const BINDING = /^\{\{(?:input|external)\.[A-Za-z0-9_-]+\}\}$/;
/**
 * One letter and up to 60 more characters, so a key has at most 61.
 */
const INPUT_KEY = /^[A-Za-z][A-Za-z0-9_]{0,60}$/;

export const isBinding = (value: unknown): value is string => isText(value) && BINDING.test(value);

/** Checks how an app declares what its programs use outside of it. */
export function validateExternal(external: unknown, report: Report): void {
  if (external === undefined) return;
  if (!Array.isArray(external)) {
    report('manifest.runtime.external', 'list');
    return;
  }
  const ids = new Set<string>();
  for (const [index, resource] of external.entries()) {
    const at = `manifest.runtime.external[${index}]`;
    if (!isRecord(resource) || !isText(resource.id) || !RUNTIME_ID.test(resource.id)) {
      report(at, 'noId');
      continue;
    }
    // A repeated id doesn't end the check of the entry, so its other faults are told in the same
    // run.
    if (ids.has(resource.id)) report(at, 'repeatedId', { id: resource.id });
    ids.add(resource.id);
    if (resource.kind === 'api') checkApi(resource, at, report);
    else if (resource.kind === 'project') checkProject(resource, at, report);
    else report(at, 'externalKind');
  }
}

function checkApi({ url, credentialInput }: Record<string, unknown>, at: string, report: Report): void {
  // A binding such as `{{input.api_url}}` passes in place of an address, because its value can't
  // be judged here.
  if (!isText(url) || !(/^https?:\/\//.test(url) || isBinding(url))) report(`${at}.url`, 'apiUrl');
  if (credentialInput !== undefined && !(isText(credentialInput) && INPUT_KEY.test(credentialInput))) {
    report(`${at}.credentialInput`, 'credentialInput');
  }
}

function checkProject({ path, access }: Record<string, unknown>, at: string, report: Report): void {
  if (!isText(path) || !(isAbsolute(path) || isBinding(path))) report(`${at}.path`, 'projectPath');
  if (access !== undefined && access !== 'read' && access !== 'read-write') {
    report(`${at}.access`, 'oneOf', { choices: 'read | read-write' });
  }
}
