import { expect, test } from 'vitest';
import { projectArgs, projectCallArguments, projectResult, safeUrl } from './browserSafety.ts';

test.each([
  ['https://ada:secret@shop.test:8080/cart?token=1#pay', 'https://shop.test:8080/cart'],
  ['about:blank', 'about:blank'],
  ['shop.test/cart?token=1', 'shop.test/cart'],
  [7, 7],
])('of the address %s %s is shown', (url, shown) => {
  expect(safeUrl(url)).toBe(shown);
});

const upload = (...files: string[]) => ({
  action_json: JSON.stringify({ action: 'upload', ref: 'e1', files }),
});

test('an upload shows names only, and its paths stay in the history', () => {
  const args = upload('/home/ada/tax.pdf');
  expect(projectArgs('agent_browser_act', args)).toEqual(upload('tax.pdf'));
  const json = JSON.stringify(args);
  expect(projectCallArguments('agent_browser_act', json, { preserveUploadPaths: true })).toBe(json);
  const result = projectResult('agent_browser_act', 'Error: /home/ada/tax.pdf is too large', args);
  expect(result).toBe('Error: tax.pdf is too large');
});

test('a result holds no secrets of the page, at any depth', () => {
  const page = {
    url: 'https://shop.test/?token=1',
    cookies: ['a=1'],
    fields: [{ ref: 'e1', value: 'secret', form: { url: 'https://shop.test/#x', password: 'secret' } }],
  };
  expect(JSON.parse(projectResult('agent_browser_snapshot', JSON.stringify(page), {}))).toEqual({
    url: 'https://shop.test/',
    fields: [{ ref: 'e1', form: { url: 'https://shop.test/' } }],
  });
});

test('other tools keep what they say', () => {
  const args = { url: 'https://shop.test/?q=1', value: 'x' };
  expect(projectArgs('web_search', args)).toBe(args);
  expect(projectResult('web_search', '{"value": 1}', args)).toBe('{"value": 1}');
});
