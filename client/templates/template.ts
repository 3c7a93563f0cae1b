import { tagsOf } from '../../server/shared/rules/plandeckMarkdown/index.ts';
import type { TemplateRecord } from '../shared/api/templates.ts';

/** What the company offers, in one form. All of it was written by others. */
export interface Template {
  id: string;
  type: string;
  name: string;
  description: string;
  category: string;
  tags: string[];
  version: string;
  /** Of the package, in bytes; 0 where there is none, or nothing is known. */
  size: number;
  /** Empty when there is none, or when it can't be read. */
  content: Record<string, unknown>;
  markdown: string;
}

export function readTemplate(record: TemplateRecord): Template {
  const data = dataOf(record.content_json);
  const content: Template['content'] = typeof data === 'object' && !Array.isArray(data) ? { ...data } : {};
  return {
    id: textOf(record.id),
    type: textOf(record.type),
    name: textOf(record.name),
    description: textOf(record.description).trim(),
    category: textOf(record.category).trim(),
    tags: readTags(record.tags),
    version: textOf(record.version) || '1.0',
    size: Number(record.file_size ?? content.file_size) || 0,
    content,
    markdown: textOf(record.content_md),
  };
}

export const textOf = (value: unknown): string =>
  ['string', 'number'].includes(typeof value) ? String(value) : '';

export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(textOf).filter(Boolean) : [];

/** A text that is no list stands for its parts, as people write tags. */
function readTags(given: unknown): string[] {
  const tags = dataOf(given);
  return textsIn(typeof tags === 'string' ? tagsOf({ tags }) : tags);
}

/** Data comes as itself or as its text; any other text stays one. */
function dataOf(given: unknown): object | string {
  if (typeof given !== 'string') return typeof given === 'object' && given ? given : textOf(given);
  try {
    const value: unknown = JSON.parse(given);
    return typeof value === 'object' && value ? value : given;
  } catch {
    return given;
  }
}
