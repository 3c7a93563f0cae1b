import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUILT_IN_AGENTS_DIR, parsePersona } from '../../storage/personas/index.ts';

/** How the built-in agents are introduced to people who read English; the rest of their files is for the models. */
export const ENGLISH_DEFAULTS: Record<string, Record<string, string>> = {
  'agent-101-gongzuo.md': {
    name: 'Work Assistant',
    role: 'A work assistant who takes on anything and coordinates the team',
    goal: 'Have the user say once what they want, and give them a result that they can use as it is',
  },
  'agent-102-zhixing.md': {
    name: 'Playbook Expert',
    role: 'An expert for playbooks who turns ways of working into Plandecks',
    goal: 'Give every process that comes back a clear card, and meet its standard each time',
  },
  'agent-103-tupu.md': {
    name: 'Librarian',
    role: 'The librarian who looks after the libraries',
    goal: 'Have the material of the user filed with ease, found again and quoted with its source',
  },
};

interface Introduction {
  name?: unknown;
  role?: unknown;
  goal?: unknown;
}

let introductions: [file: string, introduction: Introduction | null][] | undefined;

/** The built-in agent that introduces itself with these words, in whatever language; null for any other. */
export function builtInBehind({ name, role, goal }: Introduction): string | null {
  const ofFile = (file: string) => parsePersona(readFileSync(join(BUILT_IN_AGENTS_DIR, file), 'utf8'));
  introductions ??= Object.entries(ENGLISH_DEFAULTS).flatMap(([file, english]) => [
    [file, english],
    [file, ofFile(file)],
  ]);
  const found = introductions.find(
    ([, own]) => own?.name === name && own?.role === role && own?.goal === goal,
  );
  return found?.[0] ?? null;
}
