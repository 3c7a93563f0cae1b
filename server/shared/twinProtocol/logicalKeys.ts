import { isRecord } from '../isRecord.ts';
import { fail } from './protocolError.ts';
import { assertLogicalKey } from './values.ts';

/** What others name by its key alone, wherever it stands in a definition. */
const NAMED_ANYWHERE = ['businesses', 'nodes', 'tables', 'capabilities'];

/** Goes through a definition, where no list may hold a key twice; refuses the first that is wrong. */
export function collectLogicalKeys(definition: object): void {
  const anywhere = new Map(NAMED_ANYWHERE.map(name => [name, new Set<unknown>()]));

  const visit = (value: unknown, member?: string): void => {
    if (Array.isArray(value)) visitList(value, anywhere.get(member ?? ''));
    else if (isRecord(value)) for (const [name, inner] of Object.entries(value)) visit(inner, name);
  };

  const visitList = (list: unknown[], everywhere?: Set<unknown>): void => {
    const here = new Set<unknown>();
    for (const element of list) {
      if (isRecord(element) && (everywhere || Object.hasOwn(element, 'key'))) {
        assertLogicalKey(element.key);
        if (here.has(element.key) || everywhere?.has(element.key)) fail('DUPLICATE_LOGICAL_KEY');
        here.add(element.key);
        everywhere?.add(element.key);
      }
      visit(element);
    }
  };

  visit(definition);
}
