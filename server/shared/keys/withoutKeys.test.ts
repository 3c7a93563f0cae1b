import { expect, test } from 'vitest';
import { withoutKeys } from './withoutKeys.ts';

test.each([
  [
    ['--api-key', 'abc', '--port', '8080'],
    ['--api-key', '', '--port', '8080'],
  ],
  [
    ['--key=a,b=c', '--verbose'],
    ['--key=', '--verbose'],
  ],
  [
    ['-e', 'API_KEY=abc', '--env=dbPassword=x', 'SHOP_KEY_2=abc', 'MAX_TOKENS=100'],
    ['-e', 'API_KEY=', '--env=dbPassword=', 'SHOP_KEY_2=', 'MAX_TOKENS=100'],
  ],
  [
    ['--header', 'Authorization: Basic dXNlcg=='],
    ['--header', 'Authorization: '],
  ],
  [
    ['-c', 'serve --token abc --port 1; x'],
    ['-c', 'serve --token  --port 1; x'],
  ],
  [['{"apiKey": "a b", "host": "h"}'], ['{"apiKey": "", "host": "h"}']],
  [['postgres://ann:p@ss@db:5432/shop'], ['postgres://ann:@db:5432/shop']],
  [
    ['push ghp_0123456789abcdefghij', 'sk-0123456789abcdefghij'],
    ['push ', ''],
  ],
  [
    ['--header', 'X-Shop: Zq1x7LmP4vRt9WcY2bNk8', 'Zq1x7LmP4vRt9WcY2bNk8'],
    ['--header', 'X-Shop: ', ''],
  ],
  [['--sheet-id', 'Zq1x7LmP4vRt9WcY2bNk8', '--table-id=Zq1x7LmP4vRt9WcY2bNk8'], null],
  [['--password', 'decided'], null],
  [['--max-tokens', '100', '--tokenizer=fast', '--sort-key', 'name', '--token', '--keyboard', 'us'], null],
  [['--tls-key', './server.key', '--api-key', '$API_KEY', '--no-password', 'x'], null],
  [
    ['-y', '@scope/server@1.2.3', 'git@host.example:a/b.git', 'C:\\data', 'http://localhost:8080/?q=a:b'],
    null,
  ],
])('of the arguments %j, others get %j', (args, portable) => {
  const server = withoutKeys({ id: 'a', name: 'a', args }, value => value === 'decided');
  expect(server.args).toEqual(portable ?? args);
});

test.each([
  ['https://ann:secret@shop.example/mcp?api_key=abc&page=2', 'https://ann:@shop.example/mcp?api_key=&page=2'],
  ['https://hub.example/s/MTIzNDU2Nzg5MGFiY2RlZmdoaWprbG0/mcp', 'https://hub.example/s//mcp'],
  ['https://hub.example/projects/1f0c8a52-7a51-4c1e-9d5b-0d1f2a3b4c5d/mcp', null],
])('the address %s loses its password and its keys', (url, portable) => {
  expect(withoutKeys({ id: 'a', name: 'a', url }, () => false).url).toBe(portable ?? url);
});
