/*
 * Makes a new agent from a template with one call to the backend, filling the gaps with defaults.
 * Backstory and experience are cut out of the markdown first; the fields of the content serve only
 * where such a section is missing or empty.
 */
import { api } from '../../shared/api/index.ts';
import type { Template } from '../template.ts';

/** Each import makes another agent. */
export async function importAgent({ name, content, markdown }: Template): Promise<void> {
  await api.createCrewaiAgent({
    name: content.name || name,
    role: content.role || 'Assistant',
    goal: content.goal || '',
    backstory: sectionOf(markdown, 'Backstory', 'Experience') || content.backstory || '',
    experience: sectionOf(markdown, 'Experience', 'Backstory') || content.experience || '',
    tools: content.tools ?? [],
    department: content.department || '',
    allowDelegation: content.allowDelegation !== false,
    maxIter: content.maxIter ?? 25,
    memory: content.memory !== false,
    allowScriptExecution: content.allowScriptExecution || 'allow_all',
  });
}

/** What stands below the heading `name`, up to the heading `next`; other headings belong to it. */
export function sectionOf(markdown: string, name: string, next: string): string {
  // `[^\S\n]` is white space without line breaks, so `#  backstory ` is found but `## Backstory`
  // isn't: a second `#` is neither space nor title.
  const heading = (title: string) => new RegExp(`^#[^\\S\\n]*${title}[^\\S\\n]*$`, 'im');
  const found = heading(name).exec(markdown);
  if (!found) return '';
  const text = markdown.slice(found.index + found[0].length);
  const end = text.search(heading(next));
  return text.slice(0, end < 0 ? undefined : end).trim();
}
