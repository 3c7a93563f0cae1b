/*
 * Builds the choices of the model select in an agent's form, from that form and the model list in
 * the settings. They are computed anew when either changes. Two choices appear only when the agent
 * needs them: a model that has left the list, and one of its own.
 */
import { computed, type Ref } from 'vue';
import { useI18n } from 'vue-i18n';
import type { LlmEntry } from '../../../server/shared/records/models.ts';
import { officialFirst, withoutOfficial } from '../../../server/shared/rules/officialModels.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { withAside } from '../../shared/text.ts';
import { type AgentForm, hasOwnModel, LEGACY_MODEL } from './form.ts';

/** What an agent can speak with: the global choice, a model of the list, or the one that it has of its own. */
export function useModelOptions(form: Ref<AgentForm>) {
  const { t } = useI18n();
  const settings = useSettingsStore();

  function describe({ name, model, officialChannel, officialBlocked }: LlmEntry): string {
    // The state is shown only for entries of the official channel.
    const state = officialBlocked ? 'withdrawn' : 'officialBadge';
    return `${withAside(withoutOfficial(name), model)}${officialChannel ? ` · ${t(`settings.token.${state}`)}` : ''}`;
  }

  /** The model that speaks for an agent whose own is gone. */
  const standIn = computed(() => {
    const { llms = [], activeLlmId } = settings.crewaiConfig ?? {};
    // With models a and b and the active id b, this is b; if the active id isn't listed, it is a,
    // and with an empty list undefined, shown as a dash.
    return llms.find(({ id }) => id === activeLlmId) ?? llms[0];
  });
  // Until the configuration is there, known is undefined and nothing counts as gone.
  const isGone = computed(() => {
    const { llmId } = form.value;
    const known = settings.crewaiConfig?.llms;
    return known && llmId && llmId !== LEGACY_MODEL && !known.some(({ id }) => id === llmId);
  });

  // The empty value comes first; toAgentFields saves it as null.
  return computed(() => [
    { value: '', label: t('team.agentForm.followGlobal') },
    ...(isGone.value
      ? [
          {
            value: form.value.llmId,
            label: t('team.agentForm.modelGone', { name: withoutOfficial(standIn.value?.name) || '—' }),
          },
        ]
      : []),
    ...officialFirst(settings.crewaiConfig?.llms ?? []).map(entry => ({
      value: entry.id,
      label: describe(entry),
      disabled: entry.officialBlocked,
    })),
    ...(hasOwnModel(form.value) ? [{ value: LEGACY_MODEL, label: t('team.agentForm.customLegacy') }] : []),
  ]);
}
