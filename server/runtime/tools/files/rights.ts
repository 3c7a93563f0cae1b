import { readFileSync } from 'node:fs';
import { leadsToPrograms } from '../../../storage/appWorkspace.ts';
import { AGENTS_DIR, parsePersona, personaFile } from '../../../storage/personas/index.ts';
import { leadsInto } from '../../../storage/places.ts';
import { runsByItself } from '../../../storage/runsByItself.ts';
import { leadsToServer } from '../../mcp/index.ts';
import { type ToolOwner, ToolRefusal, type ToolServices } from '../definition.ts';

/** Whoever writes a file, with what knows where the programs of apps are. */
export type Writer = ToolOwner & Pick<ToolServices, 'apps'>;

/**
 * Refuses an agent that may not run scripts what would run them all the same, or give it the right to. The new content
 * is null when only a part of it is known.
 */
export function checkRight(path: string, content: string | null, owner: Writer): void {
  if (owner.agent?.allowScriptExecution !== 'disabled') return;
  if (leadsToPrograms(path) || owner.apps.leadsToProject(path)) {
    throw new ToolRefusal('you may not run scripts, and mini apps run what is there.');
  }
  if (leadsToServer(path)) {
    throw new ToolRefusal('you may not run scripts, and MCP servers run what is there.');
  }
  if (leadsInto(path, AGENTS_DIR)) refuseOtherSettings(path, content, owner.agentId);
  else if (runsByItself(path)) {
    throw new ToolRefusal(
      'you may not run scripts, and programs start or are set up by what lies there. Ask the user to write it.',
    );
  }
}

/** Personas say who may run scripts. Of its own, an agent may still write what it has learnt. */
function refuseOtherSettings(path: string, content: string | null, agentId: string): void {
  const own = personaFile(agentId);
  const keepsSettings =
    own &&
    leadsInto(path, own) &&
    content !== null &&
    settingsIn(content) === settingsIn(readFileSync(own, 'utf8'));
  if (!keepsSettings) throw new ToolRefusal('you may not change settings. Ask the user to do it.');
}

/** All of a persona but its story and its experience. */
function settingsIn(text: string): string {
  return JSON.stringify({ ...parsePersona(text), backstory: '', experience: '' });
}
