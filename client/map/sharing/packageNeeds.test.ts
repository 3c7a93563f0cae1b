import { expect, test } from 'vitest';
import type { MapPackagePreview } from '../../../server/shared/records/mapPackages.ts';
import { needsOf } from './packageNeeds.ts';

test('what the workbench makes itself for agents on duty is nothing to choose in older packages', () => {
  const trigger = { kind: 'capability', capabilityKind: 'hook', nodeKey: 'n' };
  const names = [
    '表《Bookings》的「State」变成「open」时处理',
    '订阅表《Bookings》的行变更',
    'Every morning',
  ];
  const preview = {
    pendingBindings: names.map(name => ({ ...trigger, key: name, name })),
    localCapabilities: [],
  };
  expect(needsOf(preview as unknown as MapPackagePreview)).toMatchObject([
    { name: 'Every morning', isOptional: true },
  ]);
});
