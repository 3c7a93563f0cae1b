import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { currentLocale, joinFaults, t } from '../../../i18n/index.ts';
import { DEFAULT_ALIAS } from '../../../models/appWorkflows.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppPermissions } from '../../../shared/records/appPermissions.ts';
import type { AppRuntime } from '../../../shared/records/appRuntime.ts';
import type { AppManifest, AppMeta, AppUi, AppVerification } from '../../../shared/records/apps.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { emptyPage } from '../../../shared/rules/appForms.ts';
import { disk } from '../disk/index.ts';
import { formatVersionFor, normalizeRuntime, normalizeUi, sharedKey } from '../manifest/index.ts';
import { refusal } from '../refusals.ts';
import {
  FORMAT,
  findDeadEvents,
  findUnknownWorkflows,
  validateManifest,
  validateUiSchema,
} from '../validator/index.ts';
import { readBindings } from './bindings.ts';

/** What editors and agents send to make or change an app. What is absent, null or empty differs in what is saved. */
export type AuthoringPayload = Record<string, unknown>;

/** An app as it is to be: what it declares, read from a payload. */
export interface Draft {
  id: string;
  title: string;
  ui: AppUi | null;
  runtime: AppRuntime | null;
  verification: unknown;
  permissions: unknown;
  /** Undefined: those that are stored stay. */
  bindings: Record<string, string> | undefined;
  /** The document of a composed page. */
  page: Record<string, unknown> | null;
  components: Record<string, unknown>;
  /** The names of its workflows; undefined for an app whose own steps are one. */
  aliases: string[] | undefined;
}

export function readDraft(
  payload: AuthoringPayload,
  { id, title, aliases }: Pick<Draft, 'id' | 'title' | 'aliases'>,
): Draft {
  const runtime = normalizeRuntime(payload.runtime);
  const ui = normalizeUi(payload.ui, runtime);
  const { uiSchema, components, verification, permissions } = payload;
  return {
    id,
    title,
    aliases,
    ui,
    runtime,
    verification,
    permissions,
    bindings: readBindings(payload.runtimeBindings, runtime),
    page: ui?.type === 'composed' ? (isRecord(uiSchema) ? uiSchema : { ...emptyPage() }) : null,
    components: isRecord(components) ? components : {},
  };
}

/** What is stored of a part that is only there or not. */
export const permissionsOf = ({ permissions }: Draft): AppPermissions | undefined =>
  isRecord(permissions) ? permissions : undefined;
export const verificationOf = ({ verification }: Draft): AppVerification | undefined =>
  isRecord(verification) ? (verification as unknown as AppVerification) : undefined;

/** Refuses a declaration with all its faults at once; no file is looked at. */
export function checkDeclaration(draft: Draft): void {
  const { errors } = validateManifest(manifestOfDraft(draft));
  if (draft.page) errors.push(...validateUiSchema(draft.page), ...missingSources(draft));
  refuseFaults(errors);
}

/** Refuses what an agent writes anew and would do nothing. What was stored before goes on as it is. */
export function checkNews(next: AuthoringPayload, aliases: string[], now: AuthoringPayload = {}): void {
  const isNew = (name: string) => JSON.stringify(next[name]) !== JSON.stringify(now[name]);
  if (isNew('uiSchema')) {
    // The first one has this name, too, and a page may wait for it.
    const names = new Set([DEFAULT_ALIAS, ...aliases]);
    refuseFaults([...findDeadEvents(next.uiSchema), ...findUnknownWorkflows(next.uiSchema, [...names])]);
  }
  const key = isNew('inputs') && sharedKey(next.inputs);
  if (key) throw refusal('inputKeyShared', { params: { key } });
}

/** Blocks of the app's own that the page names, and whose source doesn't come with it. */
function missingSources({ page, components }: Draft): string[] {
  const named = isRecord(page?.components) ? Object.entries(page.components) : [];
  return named
    .filter(([, file]) => typeof file === 'string' && !Object.hasOwn(components, file))
    .map(([name, file]) => `components.${name}: ${t('appFaults.notInPackage', { path: `ui/${file}` })}`);
}

interface PackageCheck {
  folder: string;
  /** The app as it will be stored. */
  meta: AppMeta;
  /** The file of a bundled page may still have to be put there. */
  allowMissingPage: boolean;
}

/** Refuses programs that don't fit what is declared. What only the user can mend on this machine is no fault. */
export async function checkPackage(draft: Draft, check: PackageCheck): Promise<void> {
  if (!draft.runtime) return;
  const options = {
    pkgDir: check.folder,
    skipWorkflowFiles: true,
    allowMissingPage: check.allowMissingPage,
    allowExternalGrantRequired: true,
    allowExternalUnavailable: true,
    job: { appMeta: check.meta },
  };
  refuseFaults((await disk.validate(manifestOfDraft(draft), options, currentLocale())).errors);
}

/** Refuses a page of the app's own files that isn't there. */
export function checkBundledPage({ ui }: Draft, folder: string): void {
  const file = ui?.type === 'web' && ui.source === 'bundled' ? ui.entry : '';
  if (!file || existsSync(join(folder, file))) return;
  throw new Refusal(400, t('appAuthoring.noEntry', { path: file }), { code: 'APP_ENTRY_MISSING' });
}

export function refuseFaults(faults: string[]): void {
  if (faults.length > 0) throw new Refusal(400, joinFaults(faults), { code: 'APP_INVALID' });
}

function manifestOfDraft(draft: Draft): AppManifest {
  const { id, title, ui, runtime, verification, permissions, aliases } = draft;
  const present = Object.entries({ permissions, ui, runtime, verification }).filter(
    ([, value]) => value !== undefined && value !== null,
  );
  return {
    format: FORMAT,
    formatVersion: formatVersionFor({ ui, runtime, verification }),
    app: { id, title: title || 'app' },
    ...Object.fromEntries(present),
    ...(aliases && { workflows: aliases.map(alias => ({ alias })) }),
  };
}
