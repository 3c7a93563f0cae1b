import { basename } from 'node:path';
import { isRecord } from '../../shared/isRecord.ts';
import { placeOf } from '../../shared/rules/browser.ts';
import { parseWritten } from '../toolWire/index.ts';

// What agents do in a browser is shown in the chat and kept in the history: without what may be secret in it.

const BROWSER_TOOLS = new Set([
  'agent_browser_open',
  'agent_browser_snapshot',
  'agent_browser_read',
  'agent_browser_wait',
  'agent_browser_act',
  'vnxapp_browser_snapshot',
  'vnxapp_browser_act',
]);

const SECRET_KEYS = new Set([
  'value',
  'cookie',
  'cookies',
  'localStorage',
  'sessionStorage',
  'indexedDB',
  'password',
  'credentials',
]);

/** What a model may call the action. */
const ACTION_NAMES = ['action_json', 'action'];

type Arguments = Record<string, unknown>;

interface ProjectionOptions {
  /** A history needs the whole paths, so that an upload can be repeated from it. */
  preserveUploadPaths?: boolean;
}

/** An address without user, query and fragment; other values as they are. */
export function safeUrl(value: unknown): unknown {
  return typeof value === 'string' ? placeOf(value) : value;
}

/** The arguments of a call as they may be shown. */
export function projectArgs(name: string, args: Arguments, options: ProjectionOptions = {}): Arguments {
  if (!BROWSER_TOOLS.has(name)) return args;
  return Object.fromEntries(
    Object.entries(args).map(([key, value]) => {
      const action = ACTION_NAMES.includes(key) && readAction(value);
      if (action) return [key, JSON.stringify(projectAction(action, options))];
      return [key, key === 'url' ? safeUrl(value) : value];
    }),
  );
}

/** The same for arguments that are still JSON text. */
export function projectCallArguments(name: string, json: string, options?: ProjectionOptions): string {
  if (!BROWSER_TOOLS.has(name)) return json;
  const args = parse(json || '{}');
  return isRecord(args) ? JSON.stringify(projectArgs(name, args, options)) : json;
}

/** A result as it may be shown and sent to a model. */
export function projectResult(name: string, result: string, args: Arguments): string {
  if (!BROWSER_TOOLS.has(name)) return result;
  const answer = parse(result);
  const safe = answer === undefined ? result : JSON.stringify(sanitizeResult(answer));
  const actions = ACTION_NAMES.map(key => readAction(args[key]));
  return actions.flatMap(uploadPaths).reduce(
    // A Windows path looks different inside JSON.
    (text, path) =>
      [path, JSON.stringify(path).slice(1, -1)].reduce(
        (rest, written) => rest.replaceAll(written, () => basename(path)),
        text,
      ),
    safe,
  );
}

/** A copy without what pages keep secret, at any depth. */
export function sanitizeResult(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeResult);
  if (!isRecord(value)) return value;
  const open = Object.entries(value).filter(([key]) => !SECRET_KEYS.has(key));
  return Object.fromEntries(
    open.map(([key, member]) => [key, key === 'url' ? safeUrl(member) : sanitizeResult(member)]),
  );
}

function projectAction(action: Arguments, { preserveUploadPaths = false }: ProjectionOptions): Arguments {
  return {
    ...action,
    ...('url' in action && { url: safeUrl(action.url) }),
    ...(!preserveUploadPaths &&
      uploadPaths(action).length > 0 && { files: uploadPaths(action).map(path => basename(path)) }),
  };
}

/** Models also write the action as it is, without making it text. */
function readAction(written: unknown): Arguments | null {
  const action = typeof written === 'string' ? parse(written) : written;
  return isRecord(action) ? action : null;
}

function uploadPaths(action: Arguments | null): string[] {
  const files = action?.action === 'upload' && Array.isArray(action.files) ? action.files : [];
  return files.filter(path => typeof path === 'string' && path !== '');
}

function parse(json: string): unknown {
  try {
    return parseWritten(json);
  } catch {
    return undefined;
  }
}
