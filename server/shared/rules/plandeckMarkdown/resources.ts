/*
 * Gathers resources from single lines that the caller feeds in order through `read`. A heading or
 * a bold item opens a resource, key lines below fill it in, and plain items and table rows are
 * added complete. An opened object is already in the list while its fields are still being set,
 * and `starts` keeps one line number for each entry, in the same order.
 */
import type { PlandeckResource } from '../../records/plandecks.ts';
import { createFields } from './fields.ts';
import { type Line, readKeyLine } from './lines.ts';

type Fields = Exclude<PlandeckResource, string>;

export const RESOURCE_FIELDS: Record<string, keyof Fields> = {
  type: 'type',
  类型: 'type',
  source: 'source',
  'source/获取方式': 'source',
  '路径/获取方式': 'source',
  path: 'path',
  路径: 'path',
  purpose: 'purpose',
  用途: 'purpose',
};

/** Reads the lines of the resources one after another: headings with key lines, plain items, or a table. */
export function createResourceReader() {
  const resources: PlandeckResource[] = [];
  /** The lines with which they begin. */
  const starts: number[] = [];
  const fields = createFields(key => key.toLowerCase() in RESOURCE_FIELDS);
  let open: Fields | null = null;
  let hasFields = false;

  function add(resource: PlandeckResource, { at }: Line): void {
    resources.push(resource);
    starts.push(at);
  }

  function begin(name: string, line: Line): void {
    end();
    hasFields = false;
    // An empty name closes the resource before it and adds none.
    if (!name) return;
    open = { name, type: '', source: '', path: '', purpose: '' };
    add(open, line);
  }

  function end(): void {
    open = null;
    fields.end();
  }

  function read(line: Line): void {
    const { text } = line;
    const heading =
      (!fields.holds(line) && /^### (.+)$/.exec(text)) ||
      (!fields.isText(line) && /^[-*] +\*\*([^*]*)\*\*$/.exec(text));
    const entry = open && text && !heading ? fields.read(line) : null;
    if (text === '') readBlankLine(line);
    else if (heading) begin(heading[1]!.trim(), line);
    else if (entry) readField(open!, ...entry);
    else if (line.isIndented && fields.goOn(line)) return;
    else if (text.startsWith('|')) readTableRow(line);
    else if (!open && /^[-*] /.test(text)) add(text.slice(2).trim(), line);
  }

  function readBlankLine(line: Line): void {
    const { at, next } = line;
    fields.skipBlankLine(line);
    // Only the last of several blank lines decides. The resource stays open if a key line or text
    // of a field follows, or an indented line once it has had a field.
    if (!open || next?.at !== at + 1) return;
    // Other programs put blank lines below a heading and between the items of a list; some texts have their own.
    if (!(readKeyLine(next) || fields.holds(next) || (hasFields && next.isIndented))) end();
  }

  function readField(resource: Fields, key: string, content: string): void {
    const field = RESOURCE_FIELDS[key.toLowerCase()];
    if (!field) return;
    hasFields = true;
    fields.begin(content, whole => {
      resource[field] = whole;
    });
  }

  function readTableRow(line: Line): void {
    if (/^[|\s:-]*$/.test(line.text)) return;
    const cells = line.text
      .split('|')
      .map(cell => cell.trim())
      .filter(Boolean);
    // The head row is known by its first cell. A row like `| 文件 | Notes |` gives type and name,
    // and `-` for the other three.
    if (cells.length < 2 || cells[0] === 'Resource Type') return;
    const [type = '-', name = '-', source = '-', path = '-', purpose = '-'] = cells;
    add({ type, name, source, path, purpose }, line);
  }

  return { resources, starts, read, fields };
}
