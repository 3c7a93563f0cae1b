import { computed, reactive, watch } from 'vue';
import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import type { PublicReplica, TeamTwinsStatus } from '../../../server/shared/records/twinReplica.ts';
import type { Audience, Publication } from '../../shared/api/mapPackages.ts';

const EVERYBODY: Audience = { scope: 'customer', teamIds: [] };

export const isVersion = (text: string): boolean => /^\d+\.\d+\.\d+([-+].*)?$/s.test(text.trim());

/** How a business goes to the company, as far as the user has chosen it. */
export function usePublication(business: BusinessEntry, status: () => TeamTwinsStatus | null) {
  /** Those that were closed take no new version. */
  const twins = computed(() => status()?.twins.filter(({ accessState }) => accessState !== 'revoked') ?? []);
  const teams = computed(() => status()?.identity?.teams ?? []);

  const choice = reactive({
    target: 'new' as 'new' | 'existing',
    twinId: '',
    name: business.name,
    /** Without a scope, neither of the two is shown as chosen. */
    audience: { ...EVERYBODY },
    /** An audience that nobody has touched stays as the company has it. */
    isAudienceNew: false,
  });

  /** The team business that gets a new version. */
  const renewed = computed(() =>
    choice.target === 'existing' ? twins.value.find(({ id }) => id === choice.twinId) : undefined,
  );

  // Any other team business would get this one as its new version.
  watch(
    twins,
    known => {
      choice.twinId ||= known.find(({ shellId }) => shellId === `local:${business.id}`)?.id ?? '';
    },
    { immediate: true },
  );
  watch(
    () => [choice.target, choice.twinId],
    () => {
      choice.audience = choice.target === 'new' ? { ...EVERYBODY } : audienceOf(renewed.value);
      choice.isAudienceNew = false;
    },
  );

  function setAudience(change: Partial<Audience>): void {
    Object.assign(choice.audience, change);
    choice.isAudienceNew = true;
  }

  const isReady = computed(() => {
    const { target, twinId, audience, isAudienceNew } = choice;
    if (target === 'existing' && !twinId) return false;
    if (target === 'existing' && !isAudienceNew) return true;
    return audience.scope === 'customer' || (audience.scope === 'teams' && audience.teamIds.length > 0);
  });

  function toRequest(version: string): Publication {
    const { target, twinId, audience, isAudienceNew } = choice;
    const name = choice.name.trim();
    const { scope, teamIds } = audience;
    return {
      version: version.trim(),
      ...(target === 'new' ? name && { name } : { twinId }),
      ...((target === 'new' || isAudienceNew) && {
        audience: { scope, teamIds: scope === 'teams' ? teamIds : [] },
      }),
    };
  }

  return { twins, teams, choice, renewed, setAudience, isReady, toRequest };
}

export type PublicationForm = ReturnType<typeof usePublication>;

/** The company may have said nothing of it. */
function audienceOf(twin: PublicReplica | undefined): Audience {
  const { scope = '', teamIds = [] } = (twin?.audience ?? {}) as Partial<Audience>;
  return { scope, teamIds: [...teamIds] };
}
