import { join } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AgentPersona } from '../../../shared/records/runtime.ts';
import { parseWritten } from '../../toolWire/index.ts';
import { withFlags } from '../definition.ts';
import { checkRight, type Writer } from '../files/rights.ts';
import { resolveAllowed } from '../paths.ts';
import { withWays } from '../workflow/steps.ts';
import { withLongFiles } from './record.ts';
import type { AuthoredApp } from './types.ts';

type Arguments = Record<string, unknown>;

/** The value of an argument that holds JSON text; undefined when it is absent. */
export function parseAppJson(args: Arguments, field: string): unknown {
  const value = args[field] === '' ? undefined : args[field];
  // Models send the value itself now and then.
  if (typeof value !== 'string') return value;
  try {
    return parseWritten(value);
  } catch (error) {
    throw new Error(`${field} must be valid JSON: ${(error as Error).message}`);
  }
}

/** The steps that an agent has planned for a workflow; what is no list is for the service to refuse. */
export function readWorkflowSteps(args: Arguments): unknown {
  const planned = parseAppJson(args, 'steps_json');
  return Array.isArray(planned) ? withWays(planned.map(step => (isRecord(step) ? step : {}))) : planned;
}

/** The members of an app that are sent as JSON, by the names of their arguments. */
const JSON_FIELDS = {
  inputs_json: 'inputs',
  permissions_json: 'permissions',
  ui_json: 'ui',
  ui_schema_json: 'uiSchema',
  components_json: 'components',
  runtime_json: 'runtime',
  verification_json: 'verification',
  runtime_bindings_json: 'runtimeBindings',
};
const TEXT_FIELDS = {
  title: 'title',
  icon: 'icon',
  tagline: 'tagline',
  theme_color: 'themeColor',
  button_text: 'buttonText',
};

/** What of an app an agent has sent; whatever it left out is absent. */
export function readAppFields(args: Arguments): Record<string, unknown> {
  const texts = Object.entries(TEXT_FIELDS).map(([name, member]) => [member, args[name]]);
  const values = Object.entries(JSON_FIELDS).map(([name, member]) => [member, parseAppJson(args, name)]);
  const fields = Object.fromEntries([...texts, ...values].filter(([, value]) => value !== undefined));
  const { inputs, permissions } = fields;
  return {
    ...fields,
    ...(Array.isArray(inputs) && { inputs: inputs.map(withFlags('required')) }),
    ...(isRecord(permissions) && { permissions: withFlags(...Object.keys(permissions))(permissions) }),
  };
}

/** The whole app with these fields in place of its own. */
export function withFields(now: AuthoredApp, fields: Record<string, unknown>): Record<string, unknown> {
  const { app, title, inputs, ui, permissions, uiSchema, components, runtime, verification } = now;
  const { containerLibraries, containerKbDocs, runtimeBindings } = now;
  const stored = { inputs, ui, permissions, uiSchema, components, runtime, verification };
  const next = { title, ...app, ...stored, containerLibraries, containerKbDocs, ...fields } as Record<
    string,
    unknown
  >;
  if ((next.ui as { type?: unknown } | null)?.type === 'none') next.ui = null;
  if (fields.components) next.components = withLongFiles(fields.components, components);
  if (fields.runtimeBindings === undefined)
    next.runtimeBindings = stillDeclared(runtimeBindings, next.runtime);
  return next;
}

/** Where outside resources are that the programs no longer use is of no interest. */
function stillDeclared(bindings: Record<string, unknown>, runtime: unknown): Record<string, unknown> {
  const { external } = (runtime ?? {}) as { external?: unknown };
  const ids = Array.isArray(external) ? external.map(resource => resource?.id) : [];
  return Object.fromEntries(Object.entries(bindings).filter(([id]) => ids.includes(id)));
}

/** Whether a change may lead the programs of an app elsewhere, to other programs or with their keys to other addresses. */
export function movesPrograms({ runtime }: AuthoredApp, { runtimeBindings, inputs }: Arguments): boolean {
  const isInputAPlace = JSON.stringify(runtime?.external ?? []).includes('{{input.');
  return runtimeBindings !== undefined || (inputs !== undefined && isInputAPlace);
}

/** Programs of an app run without being asked for: who may run none can't bring any. */
export function refusePrograms(agent: AgentPersona | null): void {
  if (agent?.allowScriptExecution === 'disabled') {
    throw new Error(
      'you may not run scripts, and so bring no programs into an app or change where they are. Ask the user to do it.',
    );
  }
}

/** The page of an app writes for its agent: only where that may write itself, or where the page already could. */
export function refusePlaces(permissions: unknown, owner: Writer, before?: unknown): void {
  for (const [path, place] of owner.apps.placesToWrite(permissions, before)) {
    try {
      const allowed = resolveAllowed(place);
      // There may be no such folder yet, from which a tool server would load what is put into it.
      for (const file of [allowed, join(allowed, 'index.js')]) checkRight(file, null, owner);
    } catch (error) {
      throw new Error(`permissions_json: ${path}: ${(error as Error).message}`, { cause: error });
    }
  }
}
