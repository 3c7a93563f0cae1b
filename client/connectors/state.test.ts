/*
 * Runs one table of connector states through the three functions that decide the word shown, the
 * main action and whether disconnecting is offered. Checking them together shows that they agree
 * on a state, above all where a login has failed or Feishu has only one of its two authorizations.
 */
import { expect, test } from 'vitest';
import type { ConnectorStatus } from '../../server/shared/records/connectors.ts';
import { isConnected, lookOf, mainActionOf } from './state.ts';

/**
 * A null version means that the tool is missing and leads to "install"; a connector without
 * cliVersions skips that step.
 */
const tool = (current: string | null) => ({ cliVersions: { current } }) as Partial<ConnectorStatus>;
const feishu = { id: 'feishu', ...tool('1.0.99') } as const;
const waiting = { loginStatus: 'waiting', authStatus: 'unauthorized' } as const;

// An error makes a login stuck only while it is waiting. The one left by its login is therefore
// asked to connect, not to restart, and can be disconnected because it is still enabled.
test.each<[string, Partial<ConnectorStatus>, string, string, boolean]>([
  ['new, without a tool', tool(null), 'unauthorized', 'install', false],
  ['new', {}, 'unauthorized', 'connect', false],
  ['scanning', waiting, 'waiting', 'waiting', false],
  ['failed while scanning', { ...waiting, lastError: 'Lost' }, 'degraded', 'restartAuthorization', false],
  [
    'left by its login',
    { status: 'degraded', enabled: true, lastError: 'Ended' },
    'degraded',
    'connect',
    true,
  ],
  ['switched off', { authStatus: 'authorized' }, 'stopped', 'enable', true],
  ['running', { authStatus: 'authorized', status: 'running', enabled: true }, 'running', 'disable', true],
  ['Feishu without an app', { ...feishu, botStatus: 'unauthorized' }, 'unauthorized', 'connectFeishu', false],
  [
    'Feishu without a user',
    { ...feishu, authStatus: 'configured', botStatus: 'authorized', userStatus: 'missing' },
    'configured',
    'loginFeishuUser',
    true,
  ],
])('a connector that is %s', (_name, more, word, action, canDisconnect) => {
  // The row's members come last and override these defaults, even the id.
  const connector = {
    ...{ id: 'wecom', status: 'stopped', authStatus: 'unauthorized', loginStatus: 'idle', lastError: null },
    ...more,
  } as ConnectorStatus;
  expect([lookOf(connector).text, mainActionOf(connector), isConnected(connector)]).toEqual([
    word,
    action,
    canDisconnect,
  ]);
});
