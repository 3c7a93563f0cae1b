import { expect, test } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import type { TeamTwinsStatus } from '../../../server/shared/records/twinReplica.ts';
import { isVersion, usePublication } from './publication.ts';

test.each([
  [' 1.0.0 ', true],
  ['2.10.3-beta', true],
  ['1.0.0+build.5', true],
  ['1.0', false],
  ['v1.0.0', false],
  ['1.0.0.0', false],
])('"%s" is a version: %s', (text, isOne) => {
  expect(isVersion(text)).toBe(isOne);
});

test('a new version goes to what was published from the same business, and leaves alone who sees it', async () => {
  const status = shallowRef<TeamTwinsStatus | null>(null);
  const business = { id: 'b', name: 'Tents' } as BusinessEntry;
  const form = usePublication(business, () => status.value);
  const twin = { accessState: 'active', audience: { scope: 'teams', teamIds: ['t1'] } };
  const twins = [
    { ...twin, id: 'other', shellId: 'local:a' },
    { ...twin, id: 'closed', shellId: 'local:b', accessState: 'revoked' },
    { ...twin, id: 'own', shellId: 'local:b' },
  ];
  status.value = { twins } as unknown as TeamTwinsStatus;
  await nextTick();
  form.choice.target = 'existing';
  await nextTick();
  expect(form.twins.value.map(({ id }) => id)).toEqual(['other', 'own']);
  expect(form.toRequest(' 1.1.0 ')).toEqual({ version: '1.1.0', twinId: 'own' });

  form.setAudience({ teamIds: [] });
  expect(form.isReady.value).toBe(false);
  form.setAudience({ scope: 'customer' });
  expect(form.toRequest('1.1.0').audience).toEqual({ scope: 'customer', teamIds: [] });
  form.choice.target = 'new';
  form.choice.name = ' ';
  await nextTick();
  expect(form.toRequest('1.0.0')).toEqual({ version: '1.0.0', audience: { scope: 'customer', teamIds: [] } });
});
