import { app } from './app.ts';
import type { Command } from './command.ts';
import { clear, compact } from './context.ts';
import { jobmodify, jobrun } from './jobs.ts';
import { index, library, libraryList } from './libraries.ts';
import { memory, search } from './memory.ts';
import { plan } from './plan.ts';
import { ec, ecModify, ecrun } from './plandecks.ts';
import { twin } from './twin.ts';

/** In the order in which the list offers them. */
const commands: Command[] = [
  plan,
  twin,
  app,
  memory,
  search,
  clear,
  compact,
  ec,
  ecrun,
  ecModify,
  jobrun,
  jobmodify,
  library,
  libraryList,
  index,
];

const commandsNow = () => commands.filter(({ isThere }) => isThere?.() ?? true);

/** The command that an input means; the longest one, where the names of several begin it. */
export function findCommand(input: string): Command | undefined {
  return commandsNow()
    .filter(({ key, isMeant }) => (isMeant ? isMeant(input) : input.startsWith(`/${key}`)))
    .toSorted((a, b) => b.key.length - a.key.length)[0];
}

/** Those that the user may mean by the beginning of a name, or by what the list says about them. */
export function offerCommands(query: string, titleOf: (command: Command) => string): Command[] {
  const wanted = query.toLowerCase();
  return commandsNow().filter(
    command => command.key.startsWith(wanted) || titleOf(command).toLowerCase().includes(wanted),
  );
}
