import { expect, test } from 'vitest';
import { createAdapter } from './index.ts';

test.each(['openclaw', 'Hermes', 'deerflow', 'other'])('an adapter of type %s is not created', async type => {
  await expect(createAdapter(type, {})).rejects.toThrow(`Adapter type is disabled: ${type}`);
});

test('the built-in runtime is, however its type is written', async () => {
  expect(await createAdapter('CrewAI', { name: 'CrewAI' })).toMatchObject({ name: 'CrewAI', type: 'crewai' });
});
