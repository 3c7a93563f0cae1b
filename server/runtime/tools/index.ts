import { loadRuntime } from '../../storage/settings/index.ts';
import { createToolSet } from '../session/toolSet.ts';
import type { RuntimeContext } from '../session/types.ts';
import type { BuiltinTool, ToolOwner, ToolServices } from './definition.ts';
import { TOOL_FAMILIES } from './families.ts';
import { GENERAL_KNOWLEDGE } from './map/nodeKnowledge.ts';

const builtins = createToolSet();
let services: ToolServices | null = null;

export function offerServices(offered: ToolServices): void {
  services = offered;
}

/** Brings the built-in tools of a context up to date with the agent's and the user's settings. */
export function registerBuiltinTools(ctx: RuntimeContext, owner: ToolOwner): void {
  if (!services) throw new Error('The tools were offered no services');
  const equipped = { ...owner, ...services };
  const tools = TOOL_FAMILIES.flatMap(family => Object.entries(family(equipped)));
  const mayUse = gatekeeper(owner);
  builtins.update(ctx, new Map(tools.filter(([name, { gate }]) => mayUse(name, gate))));
}

function gatekeeper({ agent, scope }: ToolOwner): (name: string, gate: BuiltinTool['gate']) => boolean {
  const listed = agent?.tools ?? [];
  const isSearchOn = loadRuntime().webSearch?.enabled === true;
  return (name, gate) => {
    if (scope && GENERAL_KNOWLEDGE.has(name)) return false;
    switch (gate) {
      case undefined:
        return true;
      case 'listed':
        return listed.length === 0 || listed.includes(name);
      case 'scripts':
        return agent?.allowScriptExecution !== 'disabled';
      case 'search':
        return isSearchOn || listed.includes(name);
      case 'run':
        return Boolean(scope);
    }
  };
}
