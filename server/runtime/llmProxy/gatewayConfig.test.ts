/*
 * Checks the gateway's configuration once as exact text and otherwise by reading it back with the
 * gateway's parseConfig, so that writer and reader have to agree. The last test first stores keys
 * in the channel file, because official models get theirs from there and not from their entry.
 */
import { expect, test } from 'vitest';
import { parseConfig } from '../../../gateway/configFile.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import { writeChannelFile } from '../../storage/models/index.ts';
import { gatewayConfig } from './gatewayConfig.ts';

const entry = (members: Partial<LlmEntry>): LlmEntry => ({ id: 'a', name: 'A', model: 'm', ...members });

test('lists the models in the form that gateways read', () => {
  const entries = [
    entry({
      id: 'one',
      provider: 'openai',
      baseUrl: 'https://api.test/v1',
      apiKey: 'k',
      reasoningEffort: 'high',
    }),
    entry({ id: 'two', model: 'deepseek/chat', thinkingEnabled: false, defaultHeaders: { 'X-Team': 'a' } }),
    entry({ id: 'three', officialChannel: true }),
  ];
  // The third model is absent, as there is no stored key for an official model here. The second
  // has no address of its own and gets the one for its deepseek/ prefix.
  expect(gatewayConfig(entries, 'master')).toBe(`model_list:
  - model_name: "one"
    litellm_params:
      model: "openai/m"
      api_key: "k"
      api_base: "https://api.test/v1"
      reasoning_effort: "high"
      allowed_openai_params: ["reasoning_effort"]
  - model_name: "two"
    litellm_params:
      model: "deepseek/chat"
      api_key: ""
      api_base: "https://api.deepseek.com/beta"
      thinking: {"type":"disabled"}
      extra_headers:
        "X-Team": "a"
general_settings:
  master_key: "master"
litellm_settings:
  drop_params: true
`);
});

test('keeps every character of a value, and every other model beside it', () => {
  const apiKey = 'a"b\\c\nd\r\te\u0000\u0085\u2028: - "#';
  const header = { 'X-"Odd"': 'x\ny' };
  const { models, masterKey } = parseConfig(
    gatewayConfig([entry({ id: 'odd\n', apiKey, defaultHeaders: header }), entry({ id: 'next' })], 'm:k'),
  );
  expect(models.get('odd\n')).toMatchObject({ api_key: apiKey, extra_headers: header });
  expect(models.get('next')).toEqual({ model: 'openai/m', api_key: '' });
  expect(masterKey).toBe('m:k');
});

test('calls official models with the key that the company has given for them', () => {
  const key = { keyId: null, expiresAt: null, status: 'active', installedAt: '' } as const;
  const keys = ['new', 'old'].map(keyHint => ({ ...key, keyHint, apiKey: `sk-${keyHint}` }));
  writeChannelFile({ version: 1, keys, snapshot: {} });
  const official = (id: string, keyHint: string) =>
    entry({ id, keyHint, officialChannel: true, apiKey: 'x' });
  // No stored key has the hint "gone", so the second model is left out instead of falling back to
  // its own key "x". The comparison below also checks the length of the list.
  const { models } = parseConfig(gatewayConfig([official('a', 'old'), official('b', 'gone')], 'm'));
  expect([...models]).toMatchObject([['a', { api_key: 'sk-old' }]]);
});
