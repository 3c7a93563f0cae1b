/*
 * Decides which built-in tools an agent gets and hands them to its session. Services have to be
 * offered first; they stay at module level and are joined with the owner to build the tool
 * families. Each family loses the tools whose gate is shut, is judged by the current text, the
 * earlier text and the tools already used, and then competes for the room there is. What is kept
 * goes into one shared tool set, and the names left out go back to the caller.
 */
import { loadRuntime } from '../../storage/settings/index.ts';
import { createToolSet } from '../session/toolSet.ts';
import type { RuntimeContext } from '../session/types.ts';
import type { BuiltinTool, ToolOwner, ToolServices, TurnSubject } from './definition.ts';
import { TOOL_FAMILIES } from './families.ts';
import { fitFamilies, type ToolRoom } from './fitFamilies.ts';
import { GENERAL_KNOWLEDGE } from './map/nodeKnowledge.ts';
import { readArguments } from './readArguments.ts';

export type { TurnSubject } from './definition.ts';
export { type ToolRoom, toolRoom } from './fitFamilies.ts';
export { readArguments } from './readArguments.ts';

const builtins = createToolSet();
let services: ToolServices | null = null;

export function offerServices(offered: ToolServices): void {
  services = offered;
}

const NO_SUBJECT: TurnSubject = { text: '', usedTools: new Set() };
const ROOM_FOR_ALL: ToolRoom = { tools: Number.POSITIVE_INFINITY, tokens: Number.POSITIVE_INFINITY };

/**
 * Brings the built-in tools of a context up to date with the agent's and the user's settings. Answers the names of those
 * that would be of use, but for which the agent's model has no room.
 */
export function registerBuiltinTools(
  ctx: RuntimeContext,
  owner: ToolOwner,
  { subject = NO_SUBJECT, room = ROOM_FOR_ALL }: { subject?: TurnSubject; room?: ToolRoom } = {},
): string[] {
  if (!services) throw new Error('The tools were offered no services');
  const equipped = { ...owner, ...services };
  const mayUse = gatekeeper(owner);
  // The same test runs on the earlier text, so a family that came up before counts as in use even
  // if the current text doesn't mention it.
  const earlier = { ...subject, text: subject.earlierText ?? '' };
  const families = TOOL_FAMILIES.map(family => {
    const tools = Object.entries(family(equipped)).filter(([name, { gate }]) => mayUse(name, gate));
    // Triggers name the tools for which they wake the agent.
    const isNeededFor = (about: TurnSubject): boolean =>
      family.isNeeded?.(about) || tools.some(([name]) => about.text.includes(name));
    return {
      tools,
      isNeeded: isNeededFor(subject),
      isOfUse: family.isOfUse?.(equipped) ?? true,
      isInUse: isNeededFor(earlier) || tools.some(([name]) => subject.usedTools.has(name)),
    };
  });
  const kept = fitFamilies(families, room);
  const offered = kept.flatMap(({ tools }) => tools);
  builtins.update(
    ctx,
    new Map(
      offered.map(([name, tool]) => [
        name,
        { ...tool, readArguments: written => readArguments(tool, written) },
      ]),
    ),
  );
  // Compares by identity: fitFamilies has to hand back the very objects it was given, as a copy
  // would be reported as left out.
  return families
    .filter(family => family.isOfUse && !kept.includes(family))
    .flatMap(({ tools }) => tools.map(([name]) => name));
}

function gatekeeper({ agent, scope }: ToolOwner): (name: string, gate: BuiltinTool['gate']) => boolean {
  const listed = agent?.tools ?? [];
  const isSearchOn = loadRuntime().webSearch?.enabled === true;
  return (name, gate) => {
    // Stands before the gates, so within a scope even a listed tool of general knowledge is
    // withheld.
    if (scope && GENERAL_KNOWLEDGE.has(name)) return false;
    switch (gate) {
      case undefined:
        return true;
      case 'listed':
        // An empty list restricts nothing here, while a list of one name lets only that tool
        // through.
        return listed.length === 0 || listed.includes(name);
      case 'scripts':
        return agent?.allowScriptExecution !== 'disabled';
      case 'search':
        // Here an empty list opens nothing: with search off, the tool has to be named.
        return isSearchOn || listed.includes(name);
      case 'run':
        return Boolean(scope);
    }
  };
}
