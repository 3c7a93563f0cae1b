/*
 * Lets agents list, read, create and change Plandecks, cards that describe a workflow step by
 * step. Arguments arrive as loose text or JSON; they are checked and brought into the card's shape
 * before storage is asked to write. Create and update share contentOf for the three JSON fields
 * and agentOf for the owner, and broadcast an event once the write has gone through. Each tool
 * runs inside answer, which turns what is thrown into text for the model.
 */
import { broadcast } from '../../../events/sse.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import type {
  ConventionBlock,
  Plandeck,
  PlandeckResource,
  PlandeckStep,
} from '../../../shared/records/plandecks.ts';
import { bare, isSameAgent } from '../../../shared/rules/agentId.ts';
import { readAgentMd } from '../../../storage/personas/index.ts';
import { createPlandeck, getPlandeck, listPlandecks } from '../../../storage/plandecks/index.ts';
import { answer, parameters, TEXT, type ToolFamily, ToolRefusal, textOf } from '../definition.ts';
import { isListOf, jsonOf, piecesOf } from '../jsonArguments.ts';

type Arguments = Record<string, unknown>;

/**
 * The formats are spelled out for the model here, while the checks at the end of the file decide
 * what is taken. A change to one side needs the other to follow.
 */
const CONTENT = {
  workflow_json: {
    ...TEXT,
    description:
      '步骤的 JSON 数组，每步 {"name": "步骤名", "action": "做什么", "tool": "用什么工具", "input", "output", "checkpoint"}，除 name 外均可省略',
  },
  conventions_json: {
    ...TEXT,
    description:
      'JSON 对象，分组 input、output、errorHandling 均可省略，每组为 [{"约定名": "内容"}]，例如 {"output": [{"格式": "Markdown 表格"}]}',
  },
  resources_json: {
    ...TEXT,
    description:
      'JSON 数组，每项 {"name", "type": "技能|文件|目录|API|决策输入|数据源|工具", "source": "获取方式", "path", "purpose"}',
  },
};

/**
 * Points to create_plandeck, so that the long formats are told to the model once.
 */
const SAME_FORMAT = { ...TEXT, description: '格式同 create_plandeck' };

const NEW_CARD = parameters(
  { id: TEXT, name: TEXT },
  { description: TEXT, agent: TEXT, category: TEXT, tags: TEXT, ...CONTENT },
);

/**
 * Besides the id nothing is required: a field that is left out keeps its value.
 */
const CARD_CHANGE = parameters(
  { id: TEXT },
  {
    name: TEXT,
    description: TEXT,
    agent: TEXT,
    category: TEXT,
    tags: { ...TEXT, description: '逗号分隔标签' },
    workflow_json: SAME_FORMAT,
    conventions_json: SAME_FORMAT,
    resources_json: SAME_FORMAT,
  },
);

/** Execution templates, for every agent. */
export const plandeckTools: ToolFamily = ({ agentId, updatePlandeck }) => {
  // Takes an id with or without its prefix and gives the bare one, so CrewAI:agent-007 becomes
  // agent-007. The calling agent passes without a lookup; any other needs a persona on record.
  const agentOf = (given: unknown): string => {
    const id = bare(given);
    if (id !== agentId && readAgentMd(id) === null) throw new ToolRefusal(`agent not found: ${id}`);
    return id;
  };
  return {
    list_agent_plandecks: {
      description:
        'List Plandecks (execution cards) with id, name and description alone; agent_id filters them. plandeck_id reads one complete card instead, with its workflow, conventions and resources.',
      parameters: parameters({}, { agent_id: TEXT, plandeck_id: TEXT }),
      // A ToolRefusal reaches the model as a plain Error with its own text, while other errors
      // come behind the prefix given here, as in: Error listing Plandecks: Invalid ID: path
      // traversal.
      execute: ({ agent_id, plandeck_id }) =>
        answer('Error listing Plandecks', () => {
          // A card's id takes precedence: agent_id is ignored when both are given.
          if (plandeck_id) {
            const card = getPlandeck(textOf(plandeck_id));
            if (!card) throw new ToolRefusal(`Plandeck not found: ${textOf(plandeck_id)}`);
            return JSON.stringify(card, null, 2);
          }
          const cards = listPlandecks().filter(({ agent }) => !agent_id || isSameAgent(agent, agent_id));
          // The agent is looked up only when no card matched, so that a mistyped id is refused
          // instead of being reported as an agent without cards. Cards whose owner has no persona
          // any more can still be listed.
          if (cards.length === 0 && agent_id) agentOf(agent_id);
          if (cards.length === 0) {
            return agent_id ? `No Plandecks found for agent ${textOf(agent_id)}.` : 'No Plandecks found.';
          }
          return cards
            .map(({ id, name, description }) => `- ${id}: ${name}（${description || '无描述'}）`)
            .join('\n');
        }),
    },

    create_plandeck: {
      description: 'Create a new Plandeck (execution card template).',
      parameters: NEW_CARD,
      execute: args =>
        answer('Error creating Plandeck', () => {
          // contentOf comes last in the object, so a given workflow replaces the empty one, and a
          // missing one leaves it in place.
          const { id, name } = createPlandeck({
            id: textOf(args.id),
            name: textOf(args.name),
            description: textOf(args.description),
            agent: args.agent ? agentOf(args.agent) : agentId,
            category: textOf(args.category) || 'general',
            tags: args.tags ? piecesOf(args.tags) : [],
            workflow: [],
            ...contentOf(args),
          });
          // Comes after the write: if createPlandeck throws, for instance because the id is taken,
          // nobody is told of a new card.
          broadcast('plandeck_created', { id, name });
          return `Plandeck '${id}' created successfully.`;
        }),
    },

    update_plandeck: {
      description:
        'Update an existing Plandeck by id. Read the full card first with list_agent_plandecks and plandeck_id: workflow_json, conventions_json and resources_json replace those whole fields, not single entries. Read the card back afterwards.',
      parameters: CARD_CHANGE,
      execute: args =>
        answer('Error updating Plandeck', () => {
          const { id, name, description, agent, category, tags } = args;
          // An empty text counts as given, so a description can be cleared with it; null and
          // undefined leave the field alone.
          const isGiven = (value: unknown) => value !== undefined && value !== null;
          // Each spread adds its field only if it is given, as a key set to undefined would be a
          // different request from no key. An empty agent is passed on without agentOf, which
          // would look for a persona under it. Tags lose their empty pieces: a,,b becomes a and b.
          updatePlandeck(textOf(id), {
            ...(isGiven(name) && { name: textOf(name) }),
            ...(isGiven(description) && { description: textOf(description) }),
            ...(isGiven(category) && { category: textOf(category) }),
            ...(isGiven(agent) && { agent: agent && agentOf(agent) }),
            ...(isGiven(tags) && { tags: piecesOf(tags).filter(Boolean) }),
            ...contentOf(args),
          });
          broadcast('plandeck_updated', { id: textOf(id), ...(isGiven(name) && { name: textOf(name) }) });
          return `Plandeck '${textOf(id)}' updated successfully.`;
        }),
    },
  };
};

/** The fields of a card that are given as JSON. */
function contentOf(args: Arguments): Partial<Plandeck> {
  // All three fields are parsed and checked before anything is returned, so one malformed field
  // stops the whole write.
  const steps = jsonOf(args, 'workflow_json', isListOf(isRecord), 'a JSON array of step objects');
  const conventions = jsonOf(
    args,
    'conventions_json',
    isConventions,
    'a JSON object whose groups input, output and errorHandling are arrays of {name: content}',
  );
  const resources = jsonOf(args, 'resources_json', isListOf(isResource), 'a JSON array of resource objects');
  // Missing fields are left out, which keeps the stored ones on an update. An empty array is
  // truthy and does get through: a workflow_json of [] empties the workflow.
  return {
    ...(steps && { workflow: _normalizePlandeckSteps(steps) }),
    ...(conventions && { conventions }),
    ...(resources && { resources }),
  };
}

/** Models often describe steps as jobs have them, with a title. */
const _normalizePlandeckSteps = (steps: Arguments[]): PlandeckStep[] =>
  steps.map((step, position) => ({
    index: Number(step.index) || position + 1,
    name: textOf(step.name || step.title),
    description: textOf(step.description),
    action: textOf(step.action),
    tool: textOf(step.tool),
    input: textOf(step.input),
    output: textOf(step.output),
    checkpoint: textOf(step.checkpoint),
  }));

/**
 * Looser than the description for the model: a resource may also be a text alone.
 */
const isResource = (value: unknown): value is PlandeckResource => isText(value) || isRecord(value);

/**
 * Looks at these three groups alone. {"output": ["short"]} fails, because the entries of a list
 * have to be objects.
 */
const isConventions = (value: unknown): value is Plandeck['conventions'] =>
  isRecord(value) && [value.input, value.output, value.errorHandling].every(isBlock);

/**
 * Undefined passes, since a group may be omitted; a group may also be one text instead of a list.
 */
const isBlock = (block: unknown): block is ConventionBlock | undefined =>
  block === undefined || isText(block) || isListOf(isRecord)(block);
