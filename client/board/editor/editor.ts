import { defineStore } from 'pinia';
import { ref, toRaw } from 'vue';
import type { Job } from '../../../server/shared/records/jobs.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { api } from '../../shared/api/index.ts';
import { askToConfirm } from '../../shared/dialogs/index.ts';
import { guardSaving } from '../../shared/editing/unsavedChanges.ts';
import { translate as t } from '../../shared/i18n.ts';
import { agentName } from '../../shared/names/agents.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useToast } from '../../shared/toast.ts';
import { useOpenJob } from '../openJob.ts';
import { faultOf, faultOfReviews } from './check.ts';
import { draftOfJob, type JobDraft, type StepDraft, type StoredStep } from './draft.ts';
import { saveJob } from './saveJob.ts';

/** Changes the open job. */
export const useJobEditor = defineStore('jobEditor', () => {
  const board = useBoardStore();
  const open = useOpenJob();
  const plandecks = usePlandecksStore();
  const settings = useSettingsStore();
  const { toast } = useToast();
  /** Null while nothing is edited. */
  const draft = ref<JobDraft | null>(null);
  /** As it was when the edit began. */
  let job: Job | undefined;
  /** The steps of then, and those that a save has left behind. */
  let stepIds: string[] = [];
  /** What the form held then of these steps, whatever has become of agents and cards since. */
  let formOf: (steps: StoredStep[]) => JobDraft;

  const crew = () => settings.crews.find(({ id }) => id === job?.crewId);

  async function edit(chosen: Job): Promise<void> {
    if (chosen.status === 'in-progress') {
      toast.error(t('board.toast.editBlocked'));
      return;
    }
    const { steps = [] } = await api.getJobSteps(chosen.id);
    // The user may have gone on to another job, or pressed again and begun to type.
    if (open.id !== chosen.id || draft.value) return;
    const before = structuredClone(toRaw(chosen));
    const [agents, cards] = [board.agents, plandecks.plandecks];
    job = before;
    stepIds = steps.map(({ id }) => id);
    formOf = stored => draftOfJob(before, stored, agents, cards);
    draft.value = formOf(steps);
  }

  function close(): void {
    draft.value = null;
  }

  const removedSteps = () => {
    const kept = draft.value?.steps.map(({ key }) => key) ?? [];
    return stepIds.filter(id => !kept.includes(id));
  };

  const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
  const formAsStored = ({ steps }: JobDraft) =>
    formOf(steps.flatMap(step => step.stored ?? []).toSorted((a, b) => a.stepOrder - b.stepOrder));

  function hasChanges(): boolean {
    if (!job || !draft.value) return false;
    return removedSteps().length > 0 || !isSame(formAsStored(draft.value), draft.value);
  }

  /** False when it could not be saved; the user has heard why. */
  async function store(): Promise<boolean> {
    if (!job || !draft.value) return true;
    const [before, written] = [job, draft.value];
    try {
      const lost = await findLostSteps(before.id, written);
      const fault = faultOfLoss(written, lost);
      if (fault) toast.error(fault);
      if (fault || !(await mayUseOutsiders(written))) return false;
      await saveJob(before, written, { removed: removedSteps(), lost });
    } catch (error) {
      stepIds = [...new Set([...stepIds, ...written.steps.flatMap(({ stored }) => stored?.id ?? [])])];
      const msg = open.job ? (error as Error).message : t('board.toast.jobGone');
      toast.error(t('board.toast.saveFailed', { msg }));
      return false;
    }
    close();
    open.showTab('info');
    await open.refresh();
    return true;
  }

  /** Those of the form that others have deleted since. */
  async function findLostSteps(jobId: string, written: JobDraft): Promise<StepDraft[]> {
    const { steps = [] } = await api.getJobSteps(jobId);
    const lost = written.steps.filter(({ key, stored }) => stored && !steps.some(({ id }) => id === key));
    if (lost.length > 0) await board.fetchJobs();
    if (!open.job) throw new Error(t('board.toast.jobGone'));
    return lost;
  }

  /** What the user has written in lost steps, or leads to them, keeps the job from being saved. */
  function faultOfLoss(written: JobDraft, lost: StepDraft[]): string {
    if (lost.length === 0) return '';
    const before = formAsStored(written).steps;
    const changed = written.steps.filter(step => !before.some(stored => isSame(stored, step)));
    const titles = changed.filter(step => lost.includes(step)).map(({ title }) => title);
    if (titles.length > 0) {
      return titles
        .map(title => t('board.validate.stepDeleted', { title: title || t('board.step.untitled') }))
        .join('\n');
    }
    const left = written.steps.filter(step => !lost.includes(step));
    return faultOfReviews(changed, left);
  }

  /** When the crew runs the job by itself, it knows only its own agents. */
  async function mayUseOutsiders({ steps }: JobDraft): Promise<boolean> {
    const members = crew()?.agentIds;
    if (!members) return true;
    const outsiders = steps.filter(({ agent }) => agent && !members.some(id => isSameAgent(id, agent)));
    if (outsiders.length === 0) return true;
    const agents = outsiders
      .map(({ agent }) => agentName(board.agents, agent))
      .join(t('board.misc.agentSep'));
    return askToConfirm({
      title: t('board.confirm.saveAnyway'),
      text: t('board.confirm.outsiderAgents', { crew: crew()!.name, agents }),
      confirm: t('board.actions.save'),
    });
  }

  function check(): boolean {
    const fault = draft.value && faultOf(draft.value, board.agents);
    if (fault) toast.error(fault);
    return !fault;
  }

  const saving = guardSaving({ hasChanges, check, save: store, discard: close });
  return { draft, crew, edit, close, ...saving };
});
