// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { extractMediaLinks } from './media.ts';

test('a result shows what it links to, each once', () => {
  const picture = 'https://a.example/x/%E5%9B%BE.PNG?size=2';
  // The picture is linked twice but expected once, and the plain page is left out. A lone % cannot
  // be decoded, so the whole address serves as the name.
  const text = `![](${picture}) and <${picture}> [film](http://a.example/f.mp4) https://a.example/page "http://a.example/%.csv"`;
  expect(extractMediaLinks(text)).toEqual([
    { kind: 'image', url: picture, name: '图.PNG' },
    { kind: 'video', url: 'http://a.example/f.mp4', name: 'f.mp4' },
    { kind: 'file', url: 'http://a.example/%.csv', name: 'http://a.example/%.csv' },
  ]);
});
