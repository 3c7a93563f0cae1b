import { reactive, ref } from 'vue';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useToast } from '../../shared/toast.ts';
import { useConfiguration } from '../useConfiguration.ts';

/** The id of the model that is being tested. */
const testing = ref<string | null>(null);
/** Why the last test of a model failed, by the model's id. */
const reasons = reactive(new Map<string, string>());

export function useConnectionTest() {
  return { testing, reasons, testModel };
}

/** Asks a saved model for a word, and marks the model in the list if it doesn't answer. */
async function testModel(id: string): Promise<void> {
  const { toast } = useToast();
  testing.value = id;
  const reason = await findFault(id);
  testing.value = null;

  const entry = useConfiguration().config?.llms.find(item => item.id === id);
  if (entry) entry.lastTestFailed = reason !== null;
  // The guide goes by it too.
  void useSettingsStore().fetchCrewaiConfig();
  if (reason === null) {
    reasons.delete(id);
    toast.success(t('settings.llm.testPassed'));
  } else {
    reasons.set(id, reason);
    toast.error(t('settings.llm.testFailed', { error: reason }));
  }
}

async function findFault(id: string): Promise<string | null> {
  try {
    const { success, error } = await api.testLLM({ id });
    return success ? null : error || t('settings.common.unknownError');
  } catch (error) {
    return (error as Error).message || t('settings.common.unknownError');
  }
}
