/*
 * Starts a backend per locale and checks in which language the seeded agents carry their names.
 */
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';

test('the first colleagues introduce themselves in the language of the system', async () => {
  const names = async (locale: string) => {
    await using backend = await startBackend({ env: { VANTREL_LOCALE: locale } });
    const { agents } = await backend.json('/api/crewai/agents');
    // Seeding translates name, role and goal only, so the backstory must begin alike in both
    // languages.
    return agents.map(({ name, backstory }: any) => [name, backstory.startsWith('## §1 PHILOSOPHY')]);
  };
  expect(await names('en-GB')).toEqual([
    ['Work Assistant', true],
    ['Playbook Expert', true],
    ['Librarian', true],
  ]);
  expect((await names('zh-CN'))[0]).toEqual(['工作管家', true]);
});
