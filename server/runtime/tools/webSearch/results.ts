import { isRecord } from '../../../shared/isRecord.ts';

/** Where the services keep their results, in the order in which they are looked for. */
const RESULT_LISTS = [
  ['results'],
  ['organic_results'],
  ['items'],
  ['web', 'results'],
  ['webPages', 'value'],
  ['web_results'],
];

/** The first results of an answer as a numbered list. */
export function describeResults(answer: unknown, maxResults: number): string {
  const found = RESULT_LISTS.map(path => path.reduce(member, answer)).find(Array.isArray) ?? [];
  const entries = found.slice(0, maxResults).map((result, index) => {
    const first = (...names: string[]) => names.map(name => member(result, name)).find(Boolean) ?? '';
    const title = first('title', 'name');
    const link = first('url', 'link');
    return `${index + 1}. ${title}\n   ${link}\n   ${first('snippet', 'content', 'description')}`;
  });
  return entries.join('\n\n') || 'No results found.';
}

const member = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined);
