// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { fillPlandeckMd, parsePlandeckMd } from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { chooseAgent, idFromName, readCardProposal } from './card.ts';
import { nameOffers, splitOffers } from './offers.ts';
import { splitPlan } from './plan.ts';
import { changedMarkdown, completeMarkdown } from './saveCard.ts';

/**
 * Step one has a number as its agent and no step type, step two has no agent: textOf makes "7" of
 * the number and an empty string of what is absent.
 */
const PLAN = '{"title":"T","steps":[{"title":"One","agent":7},{"title":"Two","stepType":"review"}]}';

// With the end first, indexOf finds "[/PLAN]" at 0 and "[PLAN]" at 8, and an end before its
// beginning gives null. Without a title the JSON can be read but is refused; without quotes around
// its key JSON.parse throws, and that gives null as well.
test.each([
  ['the bare object', `Sure.\n[PLAN]${PLAN}[/PLAN] Bye`, true],
  ['a block of code', `[PLAN]\n\`\`\`JSON\n${PLAN}\n\`\`\`\n[/PLAN]`, true],
  ['no end yet', `[PLAN]${PLAN}`, false],
  ['the end first', `[/PLAN] [PLAN]${PLAN}`, false],
  ['no title', '[PLAN]{"steps":[]}[/PLAN]', false],
  ['no JSON', '[PLAN]{title: "T"}[/PLAN]', false],
])('reads a plan from %s', (_, text, isPlan) => {
  const steps = [
    { title: 'One', description: '', agent: '7', isReview: false },
    { title: 'Two', description: '', agent: '', isReview: true },
  ];
  // splitPlan returns null without a plan, which the optional chaining turns into undefined.
  expect(splitPlan(text)?.plan).toEqual(isPlan ? { title: 'T', description: '', steps } : undefined);
});

// The last two texts break off inside the plan, so splitPlan finds nothing and nameOpenPlan looks
// for a title that is closed already. Its escaped quotes are undone by JSON.parse; a title that
// has not begun counts as empty.
test.each([
  [`Sure. [PLAN]${PLAN}[/PLAN]`, 'Sure. T'],
  ['Sure. [PLAN] json {"title": "A \\"T\\"", "steps": [{"ti', 'Sure. A "T"'],
  ['Sure. [PLAN] json {"ti', 'Sure. '],
])('the list shows the title of the plan in %j', (text, shown) => {
  expect(nameOffers(text)).toBe(shown);
});

test('a changed card keeps what the proposal does not name', () => {
  const stored =
    '---\nid: PD-1\nname: Old\nagent: ben\nowner: Bob\n---\n\n# Old\n\nWhat for\n\n## Never\nOn a Sunday\n\n## 执行步骤\n1. Ask';
  // The proposed Workflow takes the place of the stored section with the Chinese heading, and
  // More, which the card did not have, goes to the end.
  const markdown = fillPlandeckMd('## Workflow\n1. Tell\n\n## More\nWords', stored);
  expect(markdown).toBe(
    '# Old\n\nWhat for\n\n## Never\nOn a Sunday\n\n## Workflow\n1. Tell\n\n## More\nWords',
  );
  const proposal = { name: 'New', description: 'What for', agent: 'CrewAI:ben', markdown };
  // The front matter is cut from the stored text, so the owner survives although no proposal can
  // name one. "What for" stands there already and is not written a second time.
  expect(changedMarkdown(proposal, stored)).toBe(
    `---\nid: PD-1\nname: New\nagent: ben\nowner: Bob\n---\n\n${markdown.replace('# Old', '# New')}`,
  );
});

// An empty agent line falls back to the one above the tag, only the first colon of a line ends its
// key, and the "x" behind "markdown:" is no part of the Markdown.
test('reads a card from tagged lines', () => {
  const text =
    'Agent: agent-002\n[PLANDECK_PROPOSAL]\nName: Weekly: report\nagent:\nmarkdown: x\n# Weekly\n\nSums up.\n';
  expect(readCardProposal(text)).toEqual({
    name: 'Weekly: report',
    description: '',
    agent: 'agent-002',
    markdown: '# Weekly\n\nSums up.',
  });
});

// The text around an offer is not trimmed, hence the blanks in "Sure. " and " Bye"; a part that is
// nothing but white space is left out, as in the last case.
test('what the agent says around a proposal stays readable', () => {
  const partsOf = (text: string) =>
    splitOffers({ type: 'text', text, stale: false }, false).map(part =>
      part.type === 'text' ? part.text : part.type,
    );
  expect(partsOf(`Sure. [PLAN]${PLAN}[/PLAN] Bye`)).toEqual(['Sure. ', 'plan', ' Bye']);
  expect(partsOf('Sure.\n[PLANDECK_PROPOSAL]\nmarkdown:\n# Weekly')).toEqual(['Sure.\n', 'card']);
  expect(partsOf('# PLANDECK_PROPOSAL\nSums up')).toEqual(['card']);
});

// Here the name comes from a table row, and the description from the section below the Chinese
// heading, with its two lines joined by a blank and the rule left out.
test('reads a card from a reply that is one', () => {
  const text =
    '# PLANDECK_PROPOSAL\n| name | Weekly |\n## 卡片目的\n\nSums up\nthe week\n---\n## Steps\n1. Ask';
  expect(readCardProposal(text)).toMatchObject({
    name: 'Weekly',
    description: 'Sums up the week',
    agent: '',
  });
  expect(readCardProposal(text).markdown).toMatch(/^\| name/);
});

// The third argument of chooseAgent is the one to fall back on. Only a name that was given and not
// found counts as replaced; an empty one does not.
test.each([
  ['agent-002', { agent: 'CrewAI:agent-002', isReplaced: false }],
  ['', { agent: 'CrewAI:agent-001', isReplaced: false }],
  ['nobody', { agent: 'CrewAI:agent-001', isReplaced: true }],
])('a card for "%s" goes to %j', (proposed, chosen) => {
  const agents = [{ id: 'CrewAI:agent-001' }, { id: 'CrewAI:agent-002' }];
  expect(chooseAgent(agents, proposed, 'CrewAI:agent-001')).toEqual(chosen);
});

// The last six characters differ from call to call, so only their pattern is compared. A name
// without Latin letters or digits leaves just the hyphen before them.
test('an id keeps what it can of the name', () => {
  expect(idFromName('My Weekly (2)!')).toMatch(/^my-weekly-2-[a-z0-9]{6}$/);
  expect(idFromName('周报')).toMatch(/^-[a-z0-9]{6}$/);
});

const stored = { id: 'PD-001', name: 'Old', agent: 'agent-009', category: 'Ops', tags: ['a'] };
const proposal = { name: 'New', description: 'What for', agent: 'CrewAI:agent-001' };

// In the second case no title exists, so the description goes below the front matter. In the third
// "What\nfor." already says it once line breaks count as blanks. In the last the card's own id
// wins over "id: x", while the proposed category and tags win over the stored ones.
test.each([
  ['# Title\n\n## Workflow\n1. Ask', { description: 'What for', category: 'Ops', tags: ['a'] }],
  ['## Workflow\n1. Ask', { description: 'What for' }],
  [
    '# Title\nThis is what for it is: What\nfor.\n## Workflow\n1. Ask',
    { description: 'This is what for it is: What\nfor.' },
  ],
  [
    '---\nid: x\ncategory: Team\ntags: b\n---\n# Title\n## Workflow\n1. Ask',
    { category: 'Team', tags: ['b'] },
  ],
])('the Markdown of a proposed card says all about it: %j', (markdown, said) => {
  // The text is read back, so the test holds for what a saved card means and not for how it is
  // laid out.
  const card = parsePlandeckMd(completeMarkdown({ ...proposal, markdown }, stored));
  expect(card).toMatchObject({
    id: 'PD-001',
    name: 'New',
    agent: 'agent-001',
    workflow: [{ name: 'Ask' }],
    ...said,
  });
});
