import { EventEmitter } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import type { MessageBoxOptions } from 'electron';
import type { AppUpdater } from 'electron-updater';
import { expect, test, vi } from 'vitest';
import { PATIENCE } from '../../testing/patience.ts';
import { headersFor } from './credentials.ts';
import { initUpdater } from './updater.ts';

/**
 * showMessageBox answers with the index of a button, and the offer lists download before later.
 */
const DOWNLOAD = 0;
const LATER = 1;

/** An updater whose server offers this version; null stands for an application that can't be updated. */
function setUp(
  offered: string | null,
  { isOnMac = false, isGuarded = true, serverUrl = 'https://company.test/base' } = {},
) {
  const boxes: string[] = [];
  const downloads: PromiseWithResolvers<string[]>[] = [];
  const answers: number[] = [];
  // Without webRequest, registering the guard throws; the updater catches that and then refuses
  // each check.
  const facility = Object.assign(new EventEmitter(), {
    netSession: isGuarded ? { webRequest: { onBeforeSendHeaders: vi.fn() } } : {},
    setFeedURL: vi.fn(),
    checkForUpdates: vi.fn(async () => {
      // The pause lets a second call join a check that is still under way.
      await setImmediate();
      if (offered) facility.emit('update-available', { version: offered });
      // The updater only looks at whether this is truthy: null makes it report that this copy
      // can't update itself.
      return offered && {};
    }),
    downloadUpdate() {
      // Left pending, so that the updater goes on believing that it is downloading.
      downloads.push(Promise.withResolvers());
      return downloads.at(-1)!.promise;
    },
    quitAndInstall: vi.fn(),
  });
  const systemUpdater = new EventEmitter();
  const updater = initUpdater({
    facility: facility as unknown as AppUpdater,
    systemUpdater: isOnMac ? systemUpdater : null,
    version: '1.0.0',
    dialog: {
      showMessageBox: async (...args: unknown[]) => {
        // The box is the last argument, whether or not a window comes before it.
        const { title, detail, buttons } = args.at(-1) as MessageBoxOptions;
        boxes.push(`${title}: ${detail}`);
        // Only the offer has two buttons and uses up an answer; a box with "OK" alone leaves the
        // queue as it is.
        return { response: buttons!.length > 1 ? answers.shift()! : 0, checkboxChecked: false };
      },
    },
    getCompanyServerAuth: () => ({
      serverUrl,
      instanceId: 'inst-1',
      headers: {},
      body: { device_token: 'token', member_id: 'member' },
    }),
    getLocale: () => 'en-US',
    getWindow: () => null,
  });
  return { ...updater, facility, systemUpdater, boxes, downloads, answers };
}

test('offers a version once by itself, and says nothing while it is being loaded', async () => {
  const { facility, checkForUpdates, boxes, downloads, answers } = setUp('2.0.0');
  // The first check takes LATER, the second is silent as the version was already offered, the
  // overlapping pair takes DOWNLOAD, and the last LATER is for the offer after the failed
  // download.
  answers.push(LATER, DOWNLOAD, LATER);
  await checkForUpdates();
  await checkForUpdates();
  expect(boxes).toEqual([expect.stringMatching(/^Update Available: Version 2.0.0 .* \(current 1.0.0\)/)]);
  // A check that is already under way answers the user too.
  await Promise.all([checkForUpdates(), checkForUpdates({ manual: true })]);
  // Even a manual check offers nothing during a download, so there are still two boxes and one
  // download.
  await checkForUpdates({ manual: true });
  expect([boxes.length, downloads.length]).toEqual([2, 1]);
  downloads[0]!.reject(new Error('The line was cut'));
  // The version can be offered again only once the rejection has passed through the updater and
  // ended the download.
  await vi.waitFor(async () => {
    await checkForUpdates({ manual: true });
    expect(boxes).toHaveLength(3);
  }, PATIENCE);
  // Once it is loaded, the user may ask at once.
  answers.push(DOWNLOAD, LATER);
  await checkForUpdates({ manual: true });
  facility.emit('update-downloaded', { version: '2.0.0' });
  await checkForUpdates({ manual: true });
  // "Ready" comes from the event itself and takes no answer, so LATER is left for the third box.
  expect(boxes.slice(3)).toEqual(
    ['Available', 'Ready', 'Available'].map(word => expect.stringContaining(word)),
  );
  expect(facility.setFeedURL).toHaveBeenLastCalledWith({
    provider: 'generic',
    url: 'https://company.test/base/api/updates',
  });
});

test('on macOS, an update is ready once the system has taken it over', async () => {
  const { facility, systemUpdater, boxes } = setUp('2.0.0', { isOnMac: true });
  facility.emit('update-downloaded', { version: '2.0.0' });
  // Here the facility's event only records the version; the box waits for the system's own event.
  expect(boxes).toEqual([]);
  systemUpdater.emit('update-downloaded');
  expect(boxes).toEqual([expect.stringMatching(/^Update Ready: Version 2.0.0 has been downloaded/)]);
});

test('whoever wants the application back at once gets the new version, if there is one', () => {
  const { facility, installAndStart } = setUp('2.0.0');
  expect([installAndStart(), facility.quitAndInstall.mock.calls]).toEqual([false, []]);
  facility.emit('update-downloaded', { version: '2.0.0' });
  // The arguments ask for a silent installation and for a start afterwards.
  expect([installAndStart(), facility.quitAndInstall.mock.calls]).toEqual([true, [[true, true]]]);
});

test('tells the user who has asked why there can be no update, and nobody else', async () => {
  const cases = [
    { given: setUp(null), reason: 'This copy', isAsked: true },
    { given: setUp('2.0.0', { isGuarded: false }), reason: 'The update security component', isAsked: false },
    {
      given: setUp('2.0.0', { serverUrl: 'http://company.test' }),
      reason: 'Updates are taken over https only',
      isAsked: false,
    },
  ];
  for (const { given, reason, isAsked } of cases) {
    const { checkForUpdates, boxes, facility } = given;
    await checkForUpdates();
    // A check that nobody asked for fails just the same, but only the log hears of it.
    expect(boxes).toEqual([]);
    await checkForUpdates({ manual: true });
    expect(boxes).toEqual([
      expect.stringMatching(`^Update Check Failed: Could not check for updates: ${reason}`),
    ]);
    // A missing guard or a plain http address ends the check before the facility is asked; only
    // the refusal comes from its answer.
    expect(facility.checkForUpdates.mock.calls.length > 0).toBe(isAsked);
  }
});

test('nothing is taken from where somebody in between could replace it', async () => {
  const { facility, checkForUpdates } = setUp('2.0.0', { serverUrl: 'http://127.0.0.1:4000' });
  await checkForUpdates();
  expect(facility.checkForUpdates).toHaveBeenCalledOnce();
  // The listener was registered during setUp, so it can be called here as the session would call
  // it.
  const [guard] = facility.netSession.webRequest!.onBeforeSendHeaders.mock.calls[0]!;
  const isLoaded = (url: string) => {
    const send = vi.fn();
    guard({ url, requestHeaders: {} }, send);
    return !send.mock.calls[0]![0].cancel;
  };
  // The last address merely begins like the local one: host names are compared whole.
  const urls = ['https://a.test/x', 'http://localhost:1/x', 'http://a.test/x', 'http://127.0.0.1.a.test/x'];
  expect(urls.map(isLoaded)).toEqual([true, true, false, false]);
});

test('credentials go to the server of the company alone', () => {
  const harmless = { Accept: '*/*', 'X-Other': '1' };
  const headers = {
    ...harmless,
    'X-Device-Token': 't',
    'x-member-id': 'm',
    'x-instance-id': 'i',
    COOKIE: 'c',
  };
  const company = 'https://company.test:8443';
  expect(headersFor(`${company}/api/updates/latest.yml`, headers, company)).toEqual(headers);
  // They differ from the company's origin in port or scheme, or can't be parsed at all, as the
  // last two: "8443.evil.test" is no port.
  const others = [
    'https://company.test/',
    'http://company.test:8443/',
    'https://company.test:8443.evil.test/',
    '?',
  ];
  for (const url of others) expect(headersFor(url, headers, company)).toEqual(harmless);
  expect(headersFor(company, headers, null)).toEqual(harmless);
});
