import { isRecord } from '../../../../shared/isRecord.ts';

/** What its author has decided about all that an app relies on. */
export interface ExportDecisions {
  paths: { path: string; action?: unknown; varName?: string }[];
  /** Files and folders of this computer that go along. */
  attachments: string[];
  sensitive: { value: string; action?: unknown; kind?: string }[];
  mcp: { id: string; bundle?: unknown; keepEnv: string[] }[];
  skills: { name: string; bundle?: unknown }[];
  libraries: { id: string; bundle?: unknown }[];
  docs: { id: string }[];
}

/** Reads decisions as clients send them; what names nothing is left out. */
export function readDecisions(body: unknown): ExportDecisions {
  const given = isRecord(body) ? body : {};
  const records = (name: string, key: string) =>
    listOf(given[name])
      .filter(isRecord)
      .filter(item => isText(item[key])) as never[];
  return {
    paths: records('paths', 'path'),
    attachments: listOf(given.attachments).filter(isText),
    sensitive: records('sensitive', 'value'),
    mcp: (records('mcp', 'id') as ExportDecisions['mcp']).map(decision => ({
      ...decision,
      keepEnv: listOf(decision.keepEnv).filter(isText),
    })),
    skills: records('skills', 'name'),
    libraries: records('libraries', 'id'),
    docs: records('docs', 'id'),
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
