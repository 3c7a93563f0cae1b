import { ref, shallowRef, watch } from 'vue';
import { api } from '../shared/api/index.ts';
import { isRefusedWith } from '../shared/api/request.ts';
import type { ImportCount, TemplateRecord } from '../shared/api/templates.ts';
import { translate as t } from '../shared/i18n.ts';
import { loadsOfScreen } from '../shared/live/loaded.ts';
import { sharedRead } from '../shared/live/sharedRead.ts';
import { readTemplate, type Template, textsIn } from './template.ts';
import { hintAtUpgrade } from './upgradeHint.ts';

export interface Gallery {
  templates: Template[];
  /** The categories of each type in the company's order. */
  categoryOrder: Record<string, string[]>;
  /** Nobody has set up the server that would have them. */
  lacksCompany?: boolean;
}

const NO_COMPANY = 'company_server_not_configured';

/** What the company offers, and what of it was imported on this installation. */
export function useGallery() {
  const { isShown, loadWhileShown, loaded } = loadsOfScreen();
  loadWhileShown();

  const imports = shallowRef<Record<string, ImportCount>>({});
  const readImports = sharedRead(api.getTemplateImportSummary, answer => {
    imports.value = answer.imports ?? {};
  });
  /** A failure leaves what is known. */
  const fetchImports = () =>
    readImports().catch(error => console.error('[Templates] fetchImportSummary error:', error));

  const isLoading = ref(false);
  const gallery = loaded(
    () => true,
    () => {
      void fetchImports();
      isLoading.value = true;
      return readGallery().finally(() => {
        isLoading.value = false;
      });
    },
  );
  // The company may be there by now, or the user has only just joined it.
  watch(isShown, isNowShown => {
    const isEmpty = gallery.failure.value || gallery.content.value?.templates.length === 0;
    if (isNowShown && isEmpty) void gallery.load();
  });
  return { gallery, isLoading, imports, fetchImports, importsSettled: readImports.settled };
}

async function readGallery(): Promise<Gallery> {
  try {
    const [{ templates, category_order = {}, upgrade_hint }, apps] = await Promise.all([
      api.getTemplates(),
      readApps(),
    ]);
    if (!Array.isArray(templates)) throw new Error(t('templates.unreadable'));
    hintAtUpgrade(upgrade_hint?.latest);
    const others = templates.filter(isTemplate).filter(({ type }) => type !== 'app');
    return { templates: [...others, ...apps].map(readTemplate), categoryOrder: category_order };
  } catch (error) {
    if (isRefusedWith(error, NO_COMPANY)) {
      return { templates: [], categoryOrder: {}, lacksCompany: true };
    }
    console.error('[Templates] fetchRemoteTemplates error:', error);
    throw error;
  }
}

/** Without them the other templates are still of use. */
async function readApps(): Promise<TemplateRecord[]> {
  const { packages = [] } = await api.getRemoteApps().catch(() => ({ packages: [] }));
  return packages.filter(isTemplate).map(each => ({ ...each, type: 'app' }));
}

const isTemplate = (record: TemplateRecord | null): boolean => Boolean(record?.id);

/** The categories among templates of one type; those that the company has put into no order come last. */
export function categoriesOf(templates: Template[], order: unknown): string[] {
  const places = new Map(textsIn(order).map((name, at) => [name, at]));
  const placeOf = (name: string) => places.get(name) ?? places.size;
  return [...new Set(templates.map(({ category }) => category))]
    .filter(Boolean)
    .sort((a, b) => placeOf(a) - placeOf(b) || (a < b ? -1 : 1));
}
