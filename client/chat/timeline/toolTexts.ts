import type { ToolSegment } from '../../../server/shared/records/chat.ts';
import { clientI18n, translate as t } from '../../shared/i18n.ts';

const PARAMS_LENGTH = 36;
const TELLING_PARAMS = ['path', 'file_path', 'query', 'command', 'skill_name', 'library_id'];

/** What a tool does, in words; tools from outside have only their name. */
export function toolTitle(name: string): string {
  const key = `chat.typing.tools.${name}`;
  return clientI18n.global.te(key) ? t(key) : name;
}

/** The same at the head of a line. */
export function toolHeading(name: string): string {
  const title = toolTitle(name);
  return title === name ? name : title.charAt(0).toUpperCase() + title.slice(1);
}

/** The one argument that tells calls of a tool apart. */
export function tellingParam(params: unknown): string {
  const values = readParams(params);
  if (!values) return typeof params === 'string' ? params : '';
  const name = TELLING_PARAMS.find(param => values[param] !== undefined && values[param] !== null);
  return name ? String(values[name]) : '';
}

export function shorten(text: string, length = PARAMS_LENGTH): string {
  return text.length > length ? `${text.slice(0, length)}…` : text;
}

/** To whom a call sends what. */
export function readAgentMessage({ params }: ToolSegment): { to: string; content: string } {
  const { agent_id, content } = readParams(params) ?? {};
  return { to: String(agent_id ?? ''), content: String(content ?? '') };
}

/** Live calls carry an object, and older ones its JSON text. */
function readParams(params: unknown): Record<string, unknown> | null {
  if (typeof params !== 'string') return (params as Record<string, unknown> | null) ?? null;
  try {
    return JSON.parse(params);
  } catch {
    return null;
  }
}

export function formatMs(ms: number | null | undefined): string {
  if (ms === null || ms === undefined) return '';
  return ms >= 1000 ? `${(ms / 1000).toFixed(1)}s` : `${Math.round(ms)}ms`;
}
