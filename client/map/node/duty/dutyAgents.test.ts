// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import type { NodeEntry } from '../../../../server/shared/records/map.ts';
import { useBoardStore } from '../../../shared/stores/board.ts';
import { useDutyAgents } from './dutyAgents.ts';

test('an agent is on duty also before the agents have been read, and only then known to be gone', () => {
  localStorage.setItem('vantrel.dutyAgents', '{"rating":"ada there"}');
  // The store reads its entry from localStorage while it is set up, so the entry must be written
  // and a fresh Pinia active before useDutyAgents is called.
  setActivePinia(createPinia());
  const mounts = [{ id: 'ada there', item_type: 'agent', item_id: 'ada' }];
  const node = { id: 'rating', mounts } as NodeEntry;
  const duty = useDutyAgents();
  expect(duty.mountOf(node)?.item_id).toBe('ada');
  // From here the agents count as read and ada isn't among them, so the stored choice no longer
  // yields a mount.
  useBoardStore().isRead = true;
  expect(duty.mountOf(node)).toBe(undefined);
});
