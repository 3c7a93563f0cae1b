/*
 * Leads a template from the request to its entry in the history. Apps go to a wizard of their own;
 * for the others the full record is fetched, the user is asked where needed, the thing is created
 * by its type, and success is told and recorded. A declined question ends the import without a
 * message or a record. Errors of the awaited steps meet in one place and become a toast.
 */
import { type Ref, shallowReactive } from 'vue';
import { api } from '../../shared/api/index.ts';
import type { ImportCount } from '../../shared/api/templates.ts';
import { takeInApp } from '../../shared/apps/import/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { whenShown } from '../../shared/stores/navigation.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { timeText } from '../../shared/times.ts';
import { useToast } from '../../shared/toast.ts';
import { readTemplate, type Template } from '../template.ts';
import { importAgent } from './agents.ts';
import { importCard } from './cards.ts';
import { importLibrary } from './libraries.ts';
import { ask } from './questions.ts';
import { importWorkflow } from './workflows.ts';

const HINT_MS = 6000;

interface ImportHistory {
  imports: Readonly<Ref<Record<string, ImportCount>>>;
  fetchImports: () => Promise<void>;
  importsSettled: () => Promise<unknown>;
}

/** Brings templates into the workbench, several at a time; each knows whether it is under way. */
export function useImports({ imports, fetchImports, importsSettled }: ImportHistory) {
  const { toast } = useToast();
  const settings = useSettingsStore();
  // Ids stay in here from the start of an import until it ends or fails. The set is reactive, so a
  // view can follow it.
  const running = shallowReactive(new Set<string>());

  async function importTemplate(template: Template): Promise<void> {
    const { id } = template;
    // A second call for the same template does nothing while the first is under way; other
    // templates run beside it.
    if (running.has(id)) return;
    running.add(id);
    try {
      // The `await` matters: without it a rejected import would pass by the catch, and the id
      // would leave `running` at once.
      await (template.type === 'app' ? bringInApp(template) : bringIn(id));
    } catch (error) {
      toast.error(t('templates.importFailed', { message: (error as Error).message }));
    } finally {
      running.delete(id);
    }
  }

  async function bringIn(id: string): Promise<void> {
    const { template: record } = await api.getTemplate(id);
    if (!record) {
      toast.error(t('templates.fetchDetailFailed'));
      return;
    }
    // The id that was asked for wins over the one in the record, so the history is read and
    // written under the same id.
    const template = { ...readTemplate(record), id };
    // The second question comes only after a yes to the first.
    const isWanted = (await mayRepeat(template)) && (await mayLackAgents(template));
    if (!isWanted || !(await create(template))) return;
    toast.success(t('templates.importedToast', { name: template.name }));
    await recordImport(template);
  }

  /** The user decides about everything else in the wizard, which tells the end by itself. */
  async function bringInApp(template: Template): Promise<void> {
    const prepared = await api.importRemoteApp(template.id);
    await whenShown('templates');
    // Nobody waits for the wizard, so the app leaves `running` once it has been started, not when
    // the user is through.
    void takeInApp(prepared).then(isTaken => {
      if (!isTaken) return;
      if (!settings.isFeatureEnabled('lightApp')) toast.info(t('templates.appsAreOff'), HINT_MS);
      return recordImport(template);
    });
  }

  async function mayRepeat({ id, name }: Template): Promise<boolean> {
    // The history must be there before it is read; else a repeated import would look like the
    // first one.
    await importsSettled();
    const { count = 0, last_import } = imports.value[id] ?? {};
    if (count === 0) return true;
    const time = last_import ? timeText(last_import) : t('templates.importedBefore');
    return ask({
      title: t('templates.confirmReimport.title', { name, time, count }),
      text: t('templates.confirmReimport.text'),
      confirm: t('templates.goOn'),
    });
  }

  /** Without this, nobody would know later that it was imported. */
  async function recordImport({ id, name, type }: Template): Promise<void> {
    // By now the import is done, so a failure here is only logged and doesn't turn it into a
    // failed one.
    try {
      // The backend adds the name of this installation.
      await api.recordTemplateImport(id, { instance_id: '', template_name: name, template_type: type });
      await fetchImports();
    } catch (error) {
      console.error('[Templates] recordTemplateImport error:', error);
    }
  }

  return { running, importTemplate };
}

/**
 * Only cards need an agent to carry them out. The fetch also fills the board from which
 * `importCard` then picks one, so it has to come first.
 */
async function mayLackAgents({ type }: Template): Promise<boolean> {
  if (type !== 'plandeck') return true;
  const board = useBoardStore();
  await board.fetchAll();
  if (board.agents.length > 0) return true;
  return ask({
    title: t('templates.confirmMissingDeps.title', { deps: t('templates.types.agent') }),
    text: t('templates.confirmMissingDeps.text'),
    confirm: t('templates.goOn'),
  });
}

/** Answers whether there is something new. */
async function create(template: Template): Promise<boolean> {
  switch (template.type) {
    case 'agent':
      await importAgent(template);
      return true;
    case 'plandeck':
      return createCard(template);
    case 'workflow':
      await importWorkflow(template);
      return true;
    case 'doc':
      await api.importDocTemplate(template.id);
      return true;
    case 'library':
      return importLibrary(template);
    default:
      throw new Error(t('templates.unknownType', { type: template.type }));
  }
}

async function createCard(template: Template): Promise<boolean> {
  // This is asked only if the placing of the card calls for it; a no leaves the card that is here.
  const card = await importCard(template, async ({ id }) => {
    const title = t('templates.confirmReplace', { id });
    return (await ask({ title, confirm: t('templates.replace'), danger: true })) ? 'replace' : 'leave';
  });
  if (card && !card.agent) {
    useToast().toast.warn(t('templates.bindAgentHint', { name: template.name }), HINT_MS);
  }
  return Boolean(card);
}
