import { readFileSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AppDefinition } from '../../../../models/appDefinitions.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import { bare, canNameAgent } from '../../../../shared/rules/agentId.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { withFrontMatter } from '../../../../shared/rules/plandeckMarkdown/index.ts';
import { parsePlandeckMd } from '../../../../shared/rules/plandeckMarkdown/read.ts';
import { replaceFile } from '../../../../storage/jsonFile.ts';
import { agentIds, isUsedAgentId, parsePersona, personaFile } from '../../../../storage/personas/index.ts';
import { getPlandeckMd, listPlandecks, plandeckFiles } from '../../../../storage/plandecks/index.ts';
import { importPlandeck } from '../../../plandecks/index.ts';
import { withNotesOf } from '../notes.ts';
import { lineOf, withScriptsOf, withSettingsOf } from '../personas.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';
import { agentRevision, agentRevisions, cardRevision, findSame, idForCopy } from './sameContent.ts';

type Kind = AppDefinition['kind'];

/** What agents and cards of a package are called here, by their ids in it. */
export class InstalledIds {
  readonly agents = new Map<string, string>();
  readonly cards = new Map<string, string>();
  /** Of the agents, those that the user has replaced by one of here. */
  readonly replaced: Record<string, string> = {};
  /** Those that were not here before, */
  readonly newAgents: string[] = [];
  readonly newCards: { id: string; name: string }[] = [];
  /** and those that an earlier version of the app has brought. */
  readonly renewedAgents: { id: string; oldName: string; name: string }[] = [];
  readonly renewedCards: string[] = [];
  /** What has come now, as it came. */
  readonly came: AppDefinition[] = [];
  readonly #earlier: Map<string, AppDefinition>;
  readonly #used: Set<string>;

  /** `earlier` is what the app has brought before, and `used` are the agents and cards that it works with until now. */
  constructor(earlier: AppDefinition[] = [], used: string[] = []) {
    this.#earlier = new Map(earlier.map(one => [`${one.kind}:${one.packedId}`, one]));
    this.#used = new Set(used);
  }

  isUsed = (id: string): boolean => this.#used.has(id);

  /** Whatever stands before a colon stays. */
  agent = (reference: unknown): string | null => {
    if (typeof reference !== 'string' || !reference) return null;
    const id = bare(reference);
    return reference.slice(0, reference.length - id.length) + (this.agents.get(id) ?? id);
  };

  card = (id: unknown): string | null => (typeof id === 'string' && id ? (this.cards.get(id) ?? id) : null);

  /**
   * What an earlier version of the app has brought and nobody has changed since: the newer one takes its place. `isStill`
   * tells whether something of here is as a revision names it.
   */
  unchanged(kind: Kind, packedId: string, isStill: (id: string, revision: string) => boolean): string | null {
    const known = this.#earlier.get(`${kind}:${packedId}`);
    return known && isStill(known.id, known.revision) ? known.id : null;
  }
}

/**
 * Takes in the agents of a package. Those that are here stay as they are: another one gets an id of its own. Only what the
 * app itself has brought is renewed. `workedAs` names those who have done the work of one for the app that is here: whoever
 * takes it over may run no scripts if they may not.
 */
export async function installAgents(
  source: AppPackage,
  choices: unknown,
  recovery: ImportRecovery,
  ids: InstalledIds,
  workedAs: (packedId: string) => string[] = () => [],
): Promise<void> {
  const read = (id: string) => readFileSync(personaFile(id)!, 'utf8');
  const isStill = (id: string, revision: string) =>
    agentIds().includes(id) && agentRevisions(read(id)).includes(revision);
  for (const [id, text] of source.texts('agents')) {
    await nextTurn();
    if (!canNameAgent(id)) continue;
    const choice = isRecord(choices) && isRecord(choices[id]) ? choices[id] : {};
    const target = choice.action === 'rebind' ? bare(choice.target) : '';
    const revision = agentRevision(text);
    const isReplaced = agentIds().includes(target);
    if (isReplaced) ids.replaced[id] = target;
    const held = workedAs(id).find(former => agentIds().includes(former) && !mayRunScripts(read(former)));
    const isSame = (known: string) => isStill(known, revision) && !(held && mayRunScripts(read(known)));
    const here = isReplaced ? target : findSame(id, { ids: agentIds(), isSame, isUsed: ids.isUsed });
    const outdated = here ? null : ids.unchanged('agent', id, isStill);
    const installed = here ?? outdated ?? (isUsedAgentId(id) ? idForCopy(id) : id);
    ids.agents.set(id, installed);
    if (here) continue;
    const file = personaFile(installed)!;
    await recovery.captureWrite(file);
    const known = outdated && read(outdated);
    const fresh = held ? withScriptsOf(text, read(held)) : text;
    const persona = known ? withSettingsOf(withNotesOf(text, known), known) : fresh;
    replaceFile(
      file,
      persona.replace(/^id:.*$/m, () => `id: ${installed}`),
      { ownerOnly: true },
    );
    ids.came.push({ kind: 'agent', packedId: id, id: installed, revision });
    if (known) {
      const [oldName, name] = [known, text].map(file => lineOf(file, 'name')) as [string, string];
      ids.renewedAgents.push({ id: installed, oldName, name });
    } else ids.newAgents.push(installed);
  }
}

const mayRunScripts = (persona: string): boolean =>
  parsePersona(persona)?.allowScriptExecution !== 'disabled';

/** The same for its cards. */
export async function installCards(
  source: AppPackage,
  recovery: ImportRecovery,
  ids: InstalledIds,
): Promise<void> {
  const revisionHere = (id: string) => {
    const markdown = getPlandeckMd(id);
    return markdown === null ? null : cardRevision(markdown);
  };
  for (const [id, packed] of source.texts('plandecks')) {
    await nextTurn();
    if (!canNameFile(id)) continue;
    const text = packed.replace(/^agent:[^\S\n]*(\S.*)$/m, (_line, agent) => `agent: ${ids.agent(agent)}`);
    const known = listPlandecks().map(card => card.id);
    const isSame = (other: string) => revisionHere(other) === cardRevision(text);
    const here = findSame(id, { ids: known, isSame, isUsed: ids.isUsed });
    const outdated = here
      ? null
      : ids.unchanged('card', id, (card, revision) => revisionHere(card) === revision);
    const installed = here ?? outdated ?? (getPlandeckMd(id) === null ? id : idForCopy(id));
    ids.cards.set(id, installed);
    if (here) continue;
    for (const file of plandeckFiles(installed)) await recovery.captureWrite(file);
    const { name } = importPlandeck(withId(text, installed), { renew: outdated !== null });
    ids.came.push({ kind: 'card', packedId: id, id: installed, revision: revisionHere(installed)! });
    if (outdated) ids.renewedCards.push(installed);
    else ids.newCards.push({ id: installed, name });
  }
}

/** Its file says what a card is called, whatever stands in it. */
function withId(markdown: string, id: string): string {
  const card = parsePlandeckMd(markdown);
  if (!card.id) return withFrontMatter(markdown, { ...card, id });
  return markdown.replace(/^id:.*$/m, () => `id: ${id}`);
}
