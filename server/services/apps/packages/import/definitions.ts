import { readFileSync } from 'node:fs';
import { isRecord } from '../../../../shared/isRecord.ts';
import { bare, canNameAgent } from '../../../../shared/rules/agentId.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { withFrontMatter } from '../../../../shared/rules/plandeckMarkdown/index.ts';
import { parsePlandeckMd } from '../../../../shared/rules/plandeckMarkdown/read.ts';
import { replaceFile } from '../../../../storage/jsonFile.ts';
import { agentIds, personaFile, usedAgentIds } from '../../../../storage/personas/index.ts';
import { getPlandeckMd, listPlandecks, plandeckFiles } from '../../../../storage/plandecks/index.ts';
import { importPlandeck } from '../../../plandecks/index.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';
import { agentContent, cardContent, findSame, idForCopy } from './sameContent.ts';

/** What agents and cards of a package are called here, by their ids in it. */
export class InstalledIds {
  readonly agents = new Map<string, string>();
  readonly cards = new Map<string, string>();
  /** Of the agents, those that the user has replaced by one of here. */
  readonly replaced: Record<string, string> = {};
  /** Those that were not here before. */
  readonly newAgents: string[] = [];
  readonly newCards: { id: string; name: string }[] = [];

  /** Whatever stands before a colon stays. */
  agent = (reference: unknown): string | null => {
    if (typeof reference !== 'string' || !reference) return null;
    const id = bare(reference);
    return reference.slice(0, reference.length - id.length) + (this.agents.get(id) ?? id);
  };

  card = (id: unknown): string | null => (typeof id === 'string' && id ? (this.cards.get(id) ?? id) : null);
}

/** Takes in the agents of a package. Those that are here stay as they are: another one gets an id of its own. */
export async function installAgents(
  source: AppPackage,
  choices: unknown,
  recovery: ImportRecovery,
  ids: InstalledIds,
): Promise<void> {
  const read = (id: string) => readFileSync(personaFile(id)!, 'utf8');
  for (const [id, text] of source.texts('agents')) {
    if (!canNameAgent(id)) continue;
    const choice = isRecord(choices) && isRecord(choices[id]) ? choices[id] : {};
    const target = choice.action === 'rebind' ? bare(choice.target) : '';
    const isSame = (known: string) => agentContent(read(known)) === agentContent(text);
    const isReplaced = agentIds().includes(target);
    if (isReplaced) ids.replaced[id] = target;
    const here = isReplaced ? target : findSame(id, { ids: agentIds(), isSame });
    const installed = here ?? (usedAgentIds().includes(id) ? idForCopy(id) : id);
    ids.agents.set(id, installed);
    if (here) continue;
    const file = personaFile(installed)!;
    await recovery.captureWrite(file);
    replaceFile(
      file,
      text.replace(/^id:.*$/m, () => `id: ${installed}`),
      { ownerOnly: true },
    );
    ids.newAgents.push(installed);
  }
}

/** The same for its cards. */
export async function installCards(
  source: AppPackage,
  recovery: ImportRecovery,
  ids: InstalledIds,
): Promise<void> {
  for (const [id, packed] of source.texts('plandecks')) {
    if (!canNameFile(id)) continue;
    const text = packed.replace(/^agent:[^\S\n]*(\S.*)$/m, (_line, agent) => `agent: ${ids.agent(agent)}`);
    const known = listPlandecks().map(card => card.id);
    const isSame = (other: string) => cardContent(getPlandeckMd(other) ?? '') === cardContent(text);
    const here = findSame(id, { ids: known, isSame });
    const installed = here ?? (getPlandeckMd(id) === null ? id : idForCopy(id));
    ids.cards.set(id, installed);
    if (here) continue;
    for (const file of plandeckFiles(installed)) await recovery.captureWrite(file);
    const { name } = importPlandeck(withId(text, installed));
    ids.newCards.push({ id: installed, name });
  }
}

/** Its file says what a card is called, whatever stands in it. */
function withId(markdown: string, id: string): string {
  const card = parsePlandeckMd(markdown);
  if (!card.id) return withFrontMatter(markdown, { ...card, id });
  return markdown.replace(/^id:.*$/m, () => `id: ${id}`);
}
