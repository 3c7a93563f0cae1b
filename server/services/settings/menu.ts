/*
 * Stores choices of the page's menu in the app configuration and gives the page some facts in
 * return. A choice is checked in full before the single write, so one bad value keeps the good
 * ones beside it from being stored.
 */
import { existsSync } from 'node:fs';
import { GUIDE_FILE, HELP_URL, LOG_FILE } from '../../config.ts';
import { broadcast } from '../../events/sse.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { AppConfig, MenuFacts } from '../../shared/records/config.ts';
import { Refusal } from '../../shared/refusal.ts';
import { ACCENTS, FEATURES, THEMES } from '../../shared/rules/appMenu/index.ts';
import { changeConfig, loadConfig } from '../../storage/settings/index.ts';

/**
 * The keys are also the list of settings that may be changed here; any other name but features is
 * refused.
 */
const ALLOWED = new Map<string, unknown[]>([
  ['theme', Object.keys(THEMES)],
  ['accentColor', Object.keys(ACCENTS)],
]);

/** Stores what was chosen in the page's menu, but for the language; features that aren't named stay as they are. */
export function chooseSettings({ features, ...given }: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(given)) {
    const values = ALLOWED.get(name);
    if (!values) throw new Refusal(400, `"${name}" can't be chosen here`);
    if (!values.includes(value)) throw new Refusal(400, `invalid ${name}`);
  }
  const change: Partial<AppConfig> = given;
  if (features !== undefined) {
    if (!areFeatures(features)) throw new Refusal(400, 'invalid features');
    // Laid over the stored switches: with a on and b off, a choice of only b on gives both on.
    change.features = { ...loadConfig().features, ...features };
  }
  changeConfig(change);
  broadcast('config_updated', {});
}

/** What the page's menu can't know by itself. */
export function getMenuFacts(): MenuFacts {
  return {
    helpUrl: HELP_URL || loadConfig().helpUrl || null,
    hasLocalGuide: existsSync(GUIDE_FILE),
    logFile: existsSync(LOG_FILE) ? LOG_FILE : null,
  };
}

/**
 * An empty object passes and changes nothing, but one unknown name or a value that is no boolean
 * refuses the whole.
 */
function areFeatures(features: unknown): features is Record<string, boolean> {
  return (
    isRecord(features) &&
    Object.entries(features).every(
      ([name, isOn]) => FEATURES.some(feature => feature === name) && typeof isOn === 'boolean',
    )
  );
}
