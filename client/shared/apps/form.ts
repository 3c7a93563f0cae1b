import { computed, reactive } from 'vue';
import type { AppRecord } from '../../../server/shared/records/apps.ts';

/** What the user has typed into a form, and which workflow they mean to run. */
export interface TypedForm {
  values: Record<string, string>;
  /** Empty: the first. */
  alias: string;
}

type FormOf = Pick<AppRecord, 'inputs' | 'workflows' | 'runtime'>;

/** The form of an app: what its fields hold, and whether it can run with that. */
export function useAppForm(app: () => FormOf, typed: TypedForm = reactive({ values: {}, alias: '' })) {
  const alias = computed({
    get() {
      const { workflows } = app();
      const chosen = workflows.find(workflow => workflow.alias === typed.alias) ?? workflows[0];
      return chosen?.alias ?? '';
    },
    set(value: string) {
      typed.alias = value;
    },
  });

  /** A field that nobody has touched shows what the app says now; one that is gone, or a choice that is, counts no more. */
  const fields = computed(() =>
    app().inputs.map(input => {
      const start = input.default == null ? '' : String(input.default);
      const value = typed.values[input.key] ?? start;
      const isOffered = input.type !== 'select' || input.options?.includes(value);
      return { ...input, isSecret: secrets.value.has(input.key), value: isOffered ? value : '' };
    }),
  );
  const secrets = computed(
    () =>
      new Set(
        app().runtime?.external?.flatMap(resource =>
          'credentialInput' in resource ? (resource.credentialInput ?? []) : [],
        ),
      ),
  );

  return reactive({
    alias,
    fields,
    isComplete: computed(() => fields.value.every(({ required, value }) => !required || value.trim())),
    set(key: string, value: string): void {
      typed.values[key] = value;
    },
    /** What a run is given. */
    given: () => Object.fromEntries(fields.value.map(({ key, value }) => [key, value])),
  });
}

export type AppForm = ReturnType<typeof useAppForm>;
