/*
 * Checks how the model's proposal is corrected by the speaking rules in the light of the user's
 * message, and how a JSON object is found in a reply. Each decision is boiled down to a short
 * text, either its mode or its speakers with their focus.
 */
import { expect, test } from 'vitest';
import { findJsonObject } from './decision.ts';
import { applySpeakingRules } from './speakingRules.ts';
import type { CrewRosterEntry } from './types.ts';

const member = (name: string, speakMode: 'free' | 'mention' = 'free'): CrewRosterEntry => ({
  agentId: name.toLowerCase(),
  name,
  role: '',
  goal: '',
  speakMode,
  isManager: name === 'Meg',
});
const CREW = [member('Ann'), member('Tim', 'mention'), member('Meg', 'mention')];
/**
 * No member is called `zoe`, so she must be missing from each result.
 */
const discuss = { action: 'discuss', participants: [{ agentId: 'ann', focus: 'costs' }, { agentId: 'zoe' }] };
const propose = { action: 'propose' };

// Tim and Meg both wait to be named. Tim appears just where the message names him, whereas Meg,
// the manager, also joins when nobody is named. In the last row `plan-final` becomes `plan`, as no
// plan was proposed.
test.each<[string, Record<string, unknown>, string]>([
  ['大家都谈谈', propose, 'ann, meg'],
  ['大家都来定方案', { ...propose, mode: 'summary' }, 'summary'],
  ['Is it worth it?', discuss, 'ann (costs), meg'],
  ['What does Tim say?', { action: 'direct', agentId: 'ann' }, 'tim (回应用户的点名)'],
  ['Tim and Ann, and 每个人', discuss, 'ann (costs), tim (回应用户的点名)'],
  ['总结一下', propose, 'summary'],
  ['总结成执行计划', propose, 'plan'],
  ['Finish', { ...propose, mode: 'other' }, 'plan'],
  ['Make a workflow', { ...propose, mode: 'plan-final' }, 'plan'],
])('answers %j, for which the model proposes %j, with %s', (message, proposal, expected) => {
  const decision = applySpeakingRules(proposal, {
    roster: CREW,
    userMessage: message,
    isPlanProposed: false,
  });
  const speakers = decision.action === 'discuss' ? decision.participants : [decision];
  const shown = speakers.map(speaker =>
    'mode' in speaker ? speaker.mode : speaker.agentId + (speaker.focus && ` (${speaker.focus})`),
  );
  expect(shown.join(', ')).toBe(expected);
});

test('lets the first member answer where everybody waits to be named', () => {
  const roster = [member('Ann', 'mention'), member('Tim', 'mention')];
  const decision = applySpeakingRules(discuss, { roster, userMessage: 'Hi', isPlanProposed: false });
  expect(decision).toMatchObject({ action: 'direct', agentId: 'ann' });
});

// Braces are counted from the first one: in the first row the count is back at 0 after
// `{"a":{"b":1}}`, so the second object is left out. `{"a":1` never gets back to 0, and `{a}` does
// but can't be parsed.
test.each([
  ['Well: {"a":{"b":1}} and {"c":2}', { a: { b: 1 } }],
  ['{"a":1', null],
  ['{a}', null],
  ['nothing', null],
])('finds in %j the object %j', (text, found) => {
  expect(findJsonObject(text)).toEqual(found);
});
