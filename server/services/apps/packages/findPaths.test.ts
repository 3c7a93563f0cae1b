import { expect, test } from 'vitest';
import { findPaths } from './findPaths.ts';

test.each([
  ['Read /Users/me/list.csv, then ~/notes.', ['/Users/me/list.csv']],
  ['Open file:///Users/me/list.csv.', ['/Users/me/list.csv']],
  ['[list](file:///home/me/%E8%A1%A8.csv)', ['/home/me/%E8%A1%A8.csv']],
  [
    'file:///C:/Users/me/list.csv and C:\\Users\\me\\list.csv',
    ['C:/Users/me/list.csv', 'C:\\Users\\me\\list.csv'],
  ],
  ['读取/home/me/a.csv、/home/me/b.csv。', ['/home/me/a.csv', '/home/me/b.csv']],
  ['https://shop.example/home/me/list and ./data/home/me', []],
])('in "%s" are the paths %j', (text, paths) => {
  expect(findPaths(text)).toEqual(paths);
});
