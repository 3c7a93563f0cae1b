import { ref } from 'vue';
import type { AccentColor, LocaleSetting, Theme } from '../../../../server/shared/records/config.ts';
import { api } from '../../api/index.ts';
import { useAppearance } from '../../appearance.ts';
import { setClientLocale } from '../../i18n.ts';
import type { SettingsReads } from './reads.ts';

const NO_FEATURES = { lightApp: false, businessMap: false };

/** How the user likes the workbench: colours, language, and what of it is switched on. */
export function preferences({ attempt }: SettingsReads) {
  const features = ref<Record<string, boolean>>(NO_FEATURES);
  const locale = ref<LocaleSetting>('system');
  const setupNeverShow = ref(false);
  const appearance = useAppearance();

  async function fetchFeatures() {
    const config = await attempt('fetchFeatures', api.getConfig);
    if (config) {
      setFeatures(config.features);
      appearance.setTheme(config.theme);
      appearance.setAccent(config.accentColor);
      setLocale(config.locale);
      setupNeverShow.value = Boolean(config.setupNeverShow);
    } else {
      const answer = await api.getSetupNeverShow().catch(() => null);
      if (answer) setupNeverShow.value = Boolean(answer.setupNeverShow);
    }
  }

  function setLocale(value?: LocaleSetting) {
    locale.value = value || 'system';
    setClientLocale(locale.value);
  }

  function setFeatures(value?: Record<string, boolean>) {
    features.value = { ...NO_FEATURES, ...value };
  }

  const isFeatureEnabled = (name: string) => Boolean(features.value[name]);

  // What the user chooses in the page's own menu holds at once, and no longer if it can't be stored.

  const chooseTheme = (value: Theme) =>
    choose(appearance.theme.value, value, appearance.setTheme, api.chooseSettings({ theme: value }));
  const chooseAccent = (value: AccentColor) =>
    choose(appearance.accent.value, value, appearance.setAccent, api.chooseSettings({ accentColor: value }));
  const chooseLocale = (value: LocaleSetting) =>
    choose(locale.value, value, setLocale, api.saveLocale(value));
  const chooseFeature = (name: string, isOn: boolean) => {
    const value = { ...features.value, [name]: isOn };
    return choose(features.value, value, setFeatures, api.chooseSettings({ features: { [name]: isOn } }));
  };

  async function dismissSetupGuide() {
    setupNeverShow.value = true;
    await attempt('dismissSetupGuide', api.dismissSetupGuide);
  }

  return {
    features,
    ...appearance,
    locale,
    setupNeverShow,
    fetchFeatures,
    setLocale,
    isFeatureEnabled,
    setFeatures,
    chooseTheme,
    chooseAccent,
    chooseLocale,
    chooseFeature,
    dismissSetupGuide,
  };
}

async function choose<Value>(
  before: Value,
  value: Value,
  apply: (value: Value) => void,
  stored: Promise<unknown>,
): Promise<void> {
  apply(value);
  try {
    await stored;
  } catch (error) {
    apply(before);
    throw error;
  }
}
