/*
 * Turns a tool's answer into one string, a line for each part that is a record, and throws that
 * same string as a `ToolFailure` when the answer is flagged as an error.
 */
import { isRecord } from '../../shared/isRecord.ts';
import { ToolFailure } from '../session/toolRegistry.ts';

/** What a tool's answer says to the model; pictures and other data are only named. */
export function readResult(result: Record<string, unknown>): string {
  const text = textOf(result);
  if (result.isError === true) throw new ToolFailure(text);
  return text;
}

function textOf({ content, structuredContent }: Record<string, unknown>): string {
  const parts = Array.isArray(content) ? content.filter(isRecord).map(textOfPart) : [];
  // Structured data counts only when `content` gave no parts, so an answer that carries both isn't
  // told twice.
  if (parts.length === 0 && structuredContent) return JSON.stringify(structuredContent);
  return parts.join('\n') || '(no output)';
}

function textOfPart({
  type,
  text,
  resource,
  uri,
  title,
  name,
  description,
}: Record<string, unknown>): string {
  if (type === 'text') return String(text ?? '');
  if (type === 'resource' && isRecord(resource)) {
    // Without a `uri`, trimming leaves just `[resource]`.
    return typeof resource.text === 'string' ? resource.text : `[resource] ${resource.uri ?? ''}`.trimEnd();
  }
  if (type === 'resource_link') {
    const label = `[${title || name || uri}](${uri})`;
    return description ? `${label}: ${description}` : label;
  }
  return `[${type}]`;
}
