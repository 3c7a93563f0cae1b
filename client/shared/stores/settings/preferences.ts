import { ref } from 'vue';
import type { AccentColor, LocaleSetting, Theme } from '../../../../server/shared/records/config.ts';
import { api } from '../../api/index.ts';
import { useAppearance } from '../../appearance.ts';
import { setClientLocale } from '../../i18n.ts';
import { sharedRead } from '../../live/sharedRead.ts';
import type { SettingsReads } from './reads.ts';

/** What the user has made of a setting since some of it waits to be stored: what can't be is taken out alone. */
interface Choices<Value> {
  before: Value;
  changes: ((value: Value) => Value)[];
  waiting: number;
}

const NO_FEATURES = { lightApp: false, businessMap: false };

/** How the user likes the workbench: colours, language, and what of it is switched on. */
export function preferences({ attempt, canRead }: SettingsReads) {
  const features = ref<Record<string, boolean>>(NO_FEATURES);
  const locale = ref<LocaleSetting>('system');
  /** Whether the user wants no guide: nobody gets one before that is known. */
  const setupNeverShow = ref(true);
  const appearance = useAppearance();

  /**
   * Names, by what sets it, whatever the user has chosen since the settings were asked for, or what isn't stored yet: their
   * answer may be older, and doesn't undo it.
   */
  const chosen = new Set<unknown>();
  let storing = 0;
  // biome-ignore lint/suspicious/noExplicitAny: each setting has values of its own
  const unsettled = new Map<unknown, Choices<any>>();
  const choosing =
    <Value>(set: (value?: Value) => void) =>
    (value?: Value) => {
      chosen.add(set);
      unsettled.get(set)?.changes.push(() => value);
      set(value);
    };

  const readConfig = sharedRead(
    () => {
      if (storing === 0) chosen.clear();
      return api.getConfig();
    },
    config => {
      if (!chosen.has(setFeatures)) setFeatures(config.features);
      if (!chosen.has(appearance.setTheme)) appearance.setTheme(config.theme);
      if (!chosen.has(appearance.setAccent)) appearance.setAccent(config.accentColor);
      if (!chosen.has(setLocale)) setLocale(config.locale);
      if (!chosen.has(setNeverShow)) setNeverShow(config.setupNeverShow);
    },
  );

  async function fetchFeatures() {
    if (await canRead('fetchFeatures', readConfig)) return;
    const answer = await api.getSetupNeverShow().catch(() => null);
    if (answer && !chosen.has(setNeverShow)) setNeverShow(answer.setupNeverShow);
  }

  function setLocale(value?: LocaleSetting) {
    locale.value = value || 'system';
    setClientLocale(locale.value);
  }

  function setNeverShow(value?: boolean) {
    setupNeverShow.value = Boolean(value);
  }

  function setFeatures(value?: Record<string, boolean>) {
    features.value = { ...NO_FEATURES, ...value };
  }

  const isFeatureEnabled = (name: string) => Boolean(features.value[name]);

  /** What the user chooses in the page itself holds at once, and no longer if it can't be stored. */
  async function choose<Value>(
    set: (value?: Value) => void,
    before: Value,
    change: (value: Value) => Value,
    store: () => Promise<unknown>,
  ): Promise<void> {
    const choices: Choices<Value> = unsettled.get(set) ?? { before, changes: [], waiting: 0 };
    const show = () => set(choices.changes.reduce((value, change) => change(value), choices.before));
    unsettled.set(set, choices);
    choices.changes.push(change);
    choices.waiting += 1;
    chosen.add(set);
    storing += 1;
    show();
    try {
      await store();
    } catch (error) {
      choices.changes.splice(choices.changes.indexOf(change), 1);
      show();
      throw error;
    } finally {
      choices.waiting -= 1;
      if (choices.waiting === 0) unsettled.delete(set);
      storing -= 1;
    }
  }

  const chooseTheme = (theme: Theme) =>
    choose(
      appearance.setTheme,
      appearance.theme.value,
      () => theme,
      () => api.chooseSettings({ theme }),
    );
  const chooseAccent = (accentColor: AccentColor) =>
    choose(
      appearance.setAccent,
      appearance.accent.value,
      () => accentColor,
      () => api.chooseSettings({ accentColor }),
    );
  const chooseLocale = (value: LocaleSetting) =>
    choose(
      setLocale,
      locale.value,
      () => value,
      () => api.saveLocale(value),
    );
  async function chooseFeature(name: string, isOn: boolean) {
    const change = (value: Record<string, boolean>) => ({ ...value, [name]: isOn });
    await choose(setFeatures, features.value, change, () =>
      api.chooseSettings({ features: { [name]: isOn } }),
    );
    // An answer that came meanwhile may have told more of the others.
    await fetchFeatures();
  }

  const dismissSetupGuide = () =>
    attempt('dismissSetupGuide', () => choose(setNeverShow, true, () => true, api.dismissSetupGuide));

  return {
    features,
    ...appearance,
    locale,
    setupNeverShow,
    fetchFeatures,
    /** Ends when it is known what is switched on, as far as that can be read. */
    featuresRead: readConfig.settled,
    isFeatureEnabled,
    // What the user has chosen elsewhere, as in the menus of the desktop shell.
    setFeatures: choosing(setFeatures),
    setTheme: choosing(appearance.setTheme),
    setAccent: choosing(appearance.setAccent),
    setLocale: choosing(setLocale),
    chooseTheme,
    chooseAccent,
    chooseLocale,
    chooseFeature,
    dismissSetupGuide,
  };
}
