/*
 * Walks the parsed document of a composed page and gathers what is wrong with it as a list of
 * messages. Validation takes two passes over the same shared state: the first goes down the
 * layout, judges its structure and fills the list of blocks and the set of ids, the second holds
 * events and templates against the finished set. The searches for dead events and unknown
 * workflows use a walk of their own, which reports nothing and puts up with malformed nodes, so
 * they don't depend on validation having run.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled, isText } from '../../../shared/isText.ts';
import { ACTIONS, BLOCK_EVENTS, HOST_COMPONENTS } from '../../../shared/rules/appForms.ts';
import { type Report, reportTo } from '../faults.ts';
import { isUrl, membersOf } from './values.ts';

type Fields = Record<string, unknown>;

/** `{{form.topic}}` stands for what the block of that id holds. */
const TEMPLATE = /\{\{\s*([\w-]+)\.[\w.-]+\s*\}\}/g;

/**
 * Keeps a node together with its path, such as `layout.children[1]`, so that a later pass can
 * still say where it stands.
 */
interface Block {
  at: string;
  node: Fields;
}

/** What is wrong with the document of a composed page. */
export function validateUiSchema(document: unknown): string[] {
  const errors: string[] = [];
  const report = reportTo(errors);
  if (!isRecord(document)) report('ui/app.json', 'jsonObject');
  else if (!isRecord(document.layout)) report('ui/app.json', 'noLayout');
  else {
    const components = membersOf(document.components);
    for (const [name, file] of Object.entries(components)) {
      // The file must lie directly in `components/`: `components/clock.js` passes,
      // `components/a/clock.js` doesn't, because the name may hold no further slash.
      if (!isText(file) || !/^components\/[^/]+\.js$/.test(file)) {
        report(`components.${name}`, 'componentFile', { path: file });
      }
    }
    const blocks: Block[] = [];
    const ids = new Set<string>();
    // Has to come before both loops below, since it fills `blocks` and `ids`, which they read.
    checkNode(document.layout, 'layout', { components, blocks, ids, report });
    // A block may name one that comes after it.
    for (const block of blocks) checkEvents(block, ids, report);
    for (const { node, at } of blocks) checkTemplates(node.props, `${at}.props`, ids, report);
  }
  return errors;
}

/**
 * Events that a block of the workbench doesn't have, so that nothing ever happens at them. They are no fault of a page that
 * is stored or comes in a package: it has always been so.
 */
export function findDeadEvents(document: unknown): string[] {
  const errors: string[] = [];
  for (const { at, node } of blocksOf(document)) {
    const { type, on } = node;
    // Custom blocks and unknown types are passed over; `BLOCK_EVENTS` is consulted for host
    // components alone.
    if (!HOST_COMPONENTS.some(name => name === type)) continue;
    // A host component without an entry counts as having no events, so whatever stands under its
    // `on` is listed with `noEvents`.
    const events = BLOCK_EVENTS[type as string] ?? [];
    const why = events.length > 0 ? 'unknownEvent' : 'noEvents';
    for (const event of Object.keys(membersOf(on)).filter(name => !events.includes(name)))
      reportTo(errors)(`${at}.on.${event}`, why, { type, choices: events.join(', ') });
  }
  return errors;
}

/** Workflows that a page names and the app doesn't have, so that nothing runs or shows there. They are no fault, either. */
export function findUnknownWorkflows(document: unknown, names: string[]): string[] {
  const errors: string[] = [];
  const look = (name: unknown, at: string) => {
    // A name with a template in it is known only once the template is filled in, so it can't be
    // compared here. Empty names are passed over as well.
    if (!isFilled(name) || name.includes('{{') || names.includes(name)) return;
    reportTo(errors)(at, 'unknownWorkflow', { name, choices: names.join(', ') });
  };
  for (const { at, node } of blocksOf(document)) {
    if (node.type === 'WorkflowBoard') look(membersOf(node.props).workflow, `${at}.props.workflow`);
    for (const [event, action] of Object.entries(membersOf(node.on))) {
      const { action: name, target } = membersOf(action);
      if (name === 'runWorkflow') look(target, `${at}.on.${event}.target`);
    }
  }
  return errors;
}

/** All that stands on a page, however it is laid out. */
function blocksOf(document: unknown): Block[] {
  // Lists a parent before its children. It goes into `children` whatever the type of the node,
  // while `checkNode` does so for rows and cols alone. A malformed node becomes an entry without
  // fields.
  const inside = (node: unknown, at: string): Block[] => {
    const fields = membersOf(node);
    const children = Array.isArray(fields.children) ? fields.children : [];
    return [
      { at, node: fields },
      ...children.flatMap((child, index) => inside(child, `${at}.children[${index}]`)),
    ];
  };
  return inside(membersOf(document).layout, 'layout');
}

/**
 * What one walk through the layout shares: `checkBlock` adds to `blocks` and `ids`, and looks
 * custom names up in `components`.
 */
interface Page {
  components: Fields;
  blocks: Block[];
  ids: Set<string>;
  report: Report;
}

/**
 * Rows and cols only hold other nodes: they need no id and never get into `blocks`. Any other node
 * with a type goes to `checkBlock`.
 */
function checkNode(node: unknown, at: string, page: Page): void {
  const { report } = page;
  if (!isRecord(node)) {
    report(at, 'blockObject');
  } else if (node.type === 'rows' || node.type === 'cols') {
    const { type, children, sizes } = node;
    if (!Array.isArray(children) || children.length === 0) {
      report(at, 'noChildren', { type });
      return;
    }
    // Sizes may be left out, but if given there must be one for each child: three children with
    // two sizes are reported.
    if (sizes !== undefined && !(Array.isArray(sizes) && sizes.length === children.length))
      report(at, 'sizes');
    for (const [index, child] of children.entries()) checkNode(child, `${at}.children[${index}]`, page);
  } else if (!isFilled(node.type)) report(at, 'noType');
  else checkBlock(node, node.type, at, page);
}

function checkBlock(node: Fields, type: string, at: string, { components, blocks, ids, report }: Page): void {
  const { id, props } = node;
  // With the `s` flag the dot also takes line breaks, so whatever follows `custom:` is the name. A
  // bare `custom:` gives the empty name, which is why the test below is for undefined.
  const custom = /^custom:(.*)$/s.exec(type)?.[1];
  if (custom !== undefined) {
    // Only own members count. With `in`, `custom:constructor` would be found on the prototype and
    // pass as declared.
    if (!Object.hasOwn(components, custom)) report(at, 'unknownCustom', { name: custom });
  } else if (!HOST_COMPONENTS.some(name => name === type)) {
    report(at, 'unknownBlock', { type, choices: HOST_COMPONENTS.join(', ') });
  }
  // The first block keeps the id and the later one is reported. This also runs for blocks of
  // unknown type, so that references to them don't bring further messages.
  if (!isFilled(id)) report(at, 'noBlockId', { type });
  else if (ids.has(id)) report(at, 'repeatedBlockId', { id });
  else ids.add(id);
  if (type === 'ChatPanel' && !isFilled(membersOf(props).agent)) report(at, 'noAgent');
  const { fields } = membersOf(props);
  if (type === 'Form' && fields !== undefined && !Array.isArray(fields)) report(`${at}.props.fields`, 'list');
  // Added even after a report, so that faults in its events and templates show up in the same run.
  blocks.push({ at, node });
}

function checkEvents({ at, node: { on } }: Block, ids: Set<string>, report: Report): void {
  if (on === undefined) return;
  if (!isRecord(on)) {
    report(at, 'eventsObject');
    return;
  }
  for (const [event, action] of Object.entries(on)) {
    const place = `${at}.on.${event}`;
    const { action: name, target, component, url } = membersOf(action);
    // Without a known action there is no telling which of the other fields matter, so the event is
    // left after one message.
    if (!ACTIONS.some(known => known === name)) {
      report(place, 'action', { choices: ACTIONS.join(' | '), found: name });
      continue;
    }
    // `ids` holds filled texts only, so a missing target is reported just like an unknown one.
    if (name === 'chat' && !ids.has(target as string)) report(place, 'chatTarget', { id: target });
    if (name === 'setProps' && !ids.has(component as string))
      report(place, 'setPropsTarget', { id: component });
    if (name === 'openUrl' && !isUrl(url)) report(place, 'openUrl');
    checkTemplates(action, place, ids, report);
  }
}

/** Looks for templates in every text of a value. */
function checkTemplates(value: unknown, at: string, ids: Set<string>, report: Report): void {
  if (isText(value)) {
    // `matchAll` works on a copy of the pattern, so the shared `TEMPLATE` keeps no position
    // between calls. From `{{ form.topic }}` it takes `form`.
    for (const [, id = ''] of value.matchAll(TEMPLATE))
      if (!ids.has(id)) report(at, 'templateTarget', { id });
  } else if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) checkTemplates(item, `${at}[${index}]`, ids, report);
  } else if (isRecord(value)) {
    for (const [name, member] of Object.entries(value)) checkTemplates(member, `${at}.${name}`, ids, report);
  }
}
