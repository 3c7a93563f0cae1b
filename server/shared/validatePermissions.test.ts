/*
 * Runs declarations through the validator and compares the messages it collects, including their
 * order. Missing permissions and unknown keys give none.
 */
import { expect, test } from 'vitest';
import { setLocale } from '../i18n/index.ts';
import { validatePermissions } from './validatePermissions.ts';

// A blank path gets one message although its access is missing too, while the entry after it gets
// two. The order follows the checks, not the keys of the input.
test.each([
  [undefined, []],
  [{ fs: [{ path: 'workspace', access: 'read' }], agents: [], other: 1 }, []],
  [{ fs: [{ path: '~/notes', access: 'read-write' }], agents: '*', media: false }, []],
  ['all', ['permissions: 必须是对象']],
  [{ fs: null }, ['permissions.fs: 必须是数组']],
  [
    { fs: [{ path: ' ' }, { path: '../up', access: 'write' }] },
    [
      'permissions.fs[0]: 缺 path 字符串',
      'permissions.fs[1]: path 必须是 "workspace"、绝对路径或 ~ 开头，得到 "../up"',
      'permissions.fs[1]: access 必须是 read | read-write',
    ],
  ],
  [
    { saveAs: 'yes', media: 1, browser: null, agents: ['a', ' '], network: 'on', runtimeExternal: 'api' },
    [
      'permissions.network: 必须是布尔值',
      'permissions.agents: 必须是 "*" 或 agentId 字符串数组',
      'permissions.browser: 必须是布尔值',
      'permissions.media: 必须是布尔值',
      'permissions.saveAs: 必须是布尔值',
      'permissions.runtimeExternal: 必须是外部资源逻辑 id 字符串数组',
    ],
  ],
])('finds what is wrong with %j', (permissions, expected) => {
  // The expected texts are Chinese, so the locale is set before the messages are built.
  setLocale('zh-CN');
  const errors: string[] = [];
  validatePermissions(permissions, errors);
  expect(errors).toEqual(expected);
});
