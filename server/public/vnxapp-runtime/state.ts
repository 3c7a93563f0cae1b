import type { InitPayload } from '../../shared/records/appBridge.ts';
import type { PageAction } from '../../shared/records/apps.ts';

export type Props = Record<string, unknown>;

/** What a component offers to the page, once it is drawn. */
export interface Operations {
  /** Draws it again with other props. */
  update?: (props: Props) => void;
  sendMessage?: (text: string) => void;
}

/** What a component is given besides its place and its props. */
export interface Context {
  vnx: NonNullable<Window['vnx']>;
  /** Only for the components of the workbench. */
  appId?: string;
  t: (key: string, values?: Record<string, unknown>) => string;
  /** Runs what the page does at an event of this component. */
  emit: (event: string, payload?: unknown) => void;
  /** Changes what the templates of the page read of this component. */
  setState: (patch: Props) => void;
  /** The address of a file of the app, for pictures, films and sounds. */
  fsFileUrl: (path: string) => string;
}

export type Factory = (body: HTMLElement, props: Props, context: Context) => Operations | undefined;

export interface Instance extends Operations {
  id: string;
  /** With their templates. */
  rawProps: Props;
  hasTemplates: boolean;
}

/** The page as the host has described it; of the permissions, also what it has been granted since. */
export const initPayload: Partial<InitPayload> = {};
/** The components that are drawn, by the ids of their nodes. */
export const instances = new Map<string, Instance>();
/** What templates read, by the ids of the components. */
const stateStore = new Map<string, Props>();

const TEMPLATE = /\{\{\s*([\w-]+)\.([\w.-]+?)\s*\}\}/g;

export const hasTemplate = (value: unknown): boolean => JSON.stringify(value ?? null).search(TEMPLATE) >= 0;

/** The value with its templates replaced by what they stand for now. */
export function resolveDeep<Value>(value: Value): Value;
export function resolveDeep(value: unknown): unknown {
  if (typeof value === 'string') return value.replace(TEMPLATE, (_all, id, path) => read(id, path));
  if (Array.isArray(value)) return value.map(item => resolveDeep(item));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, resolveDeep(member)]));
}

function read(id: string, path: string): string {
  let value: unknown = stateStore.get(id);
  for (const name of path.split('.')) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return '';
    value = (value as Props)[name];
  }
  return String(value ?? '');
}

export function setState(id: string, patch: Props): void {
  stateStore.set(id, { ...stateStore.get(id), ...patch });
  refreshTemplates();
}

function refreshTemplates(): void {
  for (const { hasTemplates, rawProps, update } of instances.values()) {
    if (hasTemplates) update?.(resolveDeep(rawProps));
  }
}

export type Action = PageAction;
