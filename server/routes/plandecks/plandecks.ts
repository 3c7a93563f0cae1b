/*
 * Maps HTTP requests for cards and categories onto services and storage, and broadcasts card
 * changes to the open pages. Reads answer directly, with a 404 for a missing card; everything that
 * writes goes through `change`, which awaits the work, merges its result into a success answer and
 * sorts its failures. Card fields pass `expectShapes` and agents pass `validAgent` before anything
 * is stored. A broadcast follows the store call, so a change that throws is never announced.
 */
import type { Express, RequestHandler } from 'express';
import { broadcast } from '../../events/sse.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { _resolveValidAgent } from '../../services/adapters/knownAgents.ts';
import {
  deletePlandeck,
  importPlandeck,
  updatePlandeck,
  updatePlandeckMd,
} from '../../services/plandecks/index.ts';
import type { Plandeck } from '../../shared/records/plandecks.ts';
import { Refusal } from '../../shared/refusal.ts';
import {
  addCategory,
  createPlandeck,
  deleteCategory,
  getCategoryOrder,
  getPlandeck,
  getPlandeckMd,
  listCategories,
  listPlandecks,
  renameCategory,
  setCategoryOrder,
} from '../../storage/plandecks/index.ts';
import { expectShapes } from '../input.ts';

/**
 * A wrong shape is refused before the card is touched: `workflow: 'Ask'` fails because `objects`
 * demands a list of objects.
 */
const CARD = {
  name: 'text',
  description: 'text',
  category: 'text',
  version: 'text',
  resources: 'list',
  workflow: 'objects',
  conventions: 'object',
  appInputs: 'objects',
} as const;

interface Change {
  /** From the path, as far as it has them. */
  id: string;
  /**
   * Typed as text, yet undefined at runtime where the path has no `:name`, so the work may read
   * only what its own path declares. The same goes for `id`.
   */
  name: string;
  body: Record<string, unknown>;
}

/** Execution templates, as records and as Markdown, and their categories. */
export function setupPlandecksRoutes(app: Express): void {
  // Comes before the routes because Express runs handlers in the order of their registration.
  app.use(['/api/plandecks', '/api/plandeck'], tellFailuresAs('only-error'));

  app.get('/api/plandecks', (_req, res) => {
    res.json({ plandecks: listPlandecks() });
  });
  app.get('/api/plandecks/:id', (req, res) => {
    res.json(found(getPlandeck(req.params.id)));
  });
  app.get('/api/plandecks/:id/md', (req, res) => {
    const { id } = req.params;
    res.json({ id, markdown: found(getPlandeckMd(id)) });
  });

  app.post(
    '/api/plandecks',
    change(async ({ body }) => {
      // Empty texts are refused like missing ones.
      if (!body.id || !body.name) throw new Refusal(400, 'id and name required');
      const agent = await validAgent(body.agent);
      // `agent` stands after the spread so that the resolved id wins over the one sent:
      // `CrewAI:agent-101-gongzuo` is stored as `agent-101-gongzuo`.
      const plandeck = createPlandeck({ ...fieldsOf(body), agent });
      broadcast('plandeck_created', { id: plandeck.id, name: plandeck.name });
      return { plandeck };
    }),
  );
  app.post(
    '/api/plandecks/import',
    change(({ body }) => {
      const plandeck = importPlandeck(markdownOf(body), { replace: Boolean(body.replace) });
      broadcast('plandeck_created', { id: plandeck.id, name: plandeck.name });
      return { plandeck, existed: false };
    }),
  );
  app.put(
    '/api/plandecks/:id',
    change(async ({ id, body }) => {
      // Without an `agent` key this is false, and spreading false adds nothing, so the card keeps
      // its agent. A key with an empty value is still refused.
      const agent = 'agent' in body && { agent: await validAgent(body.agent) };
      return updated(updatePlandeck(id, { ...fieldsOf(body), ...agent }));
    }),
  );
  app.put(
    '/api/plandecks/:id/md',
    change(({ id, body }) => updated(updatePlandeckMd(id, markdownOf(body)))),
  );
  app.delete(
    '/api/plandecks/:id',
    change(({ id }) => {
      // Throws for an unknown card, which skips the broadcast. The work returns nothing, so the
      // answer is just `{ success: true }`.
      deletePlandeck(id);
      broadcast('plandeck_deleted', { id });
    }),
  );

  app.get('/api/plandeck/categories', (_req, res) => {
    res.json({ categories: listCategories(), order: getCategoryOrder() });
  });
  app.post(
    '/api/plandeck/categories/order',
    change(({ body }) => ({ order: setCategoryOrder(body.order) })),
  );
  app.post(
    '/api/plandeck/categories',
    change(({ body }) => ({ category: addCategory(body.name) })),
  );
  app.delete(
    '/api/plandeck/categories/:name',
    change(({ name }) => deleteCategory(name)),
  );
  app.patch(
    '/api/plandeck/categories/:name',
    change(({ name, body }) => {
      if (!body.newName) throw new Refusal(400, 'newName required');
      return { category: renameCategory(name, body.newName) };
    }),
  );
}

/** What the cards can't do is refused in their own words; what the computer can't do stays a fault. */
function change(work: (change: Change) => unknown): RequestHandler {
  return async ({ params, body }, res) => {
    const { id, name } = params as Record<'id' | 'name', string>;
    try {
      // Awaiting inside the `try` lets the work be synchronous or not; either way its failure
      // lands in the `catch`.
      res.json({ success: true, ...((await work({ id, name, body })) as object | undefined) });
    } catch (error) {
      // A `Refusal` keeps its own status, such as 409 for an id that exists. Node sets `errno` on
      // system errors, such as a full disk, and these must not be blamed on the request.
      if (error instanceof Refusal || (error as NodeJS.ErrnoException).errno) throw error;
      throw new Refusal(400, (error as Error).message);
    }
  };
}

function updated(plandeck: Plandeck): { plandeck: Plandeck } {
  broadcast('plandeck_updated', { id: plandeck.id, name: plandeck.name });
  return { plandeck };
}

/**
 * Any falsy value counts as missing.
 */
function found<T>(value: T): NonNullable<T> {
  if (!value) throw new Refusal(404, 'Plandeck not found');
  return value;
}

const fieldsOf = (body: Record<string, unknown>): Partial<Plandeck> =>
  expectShapes(body, CARD) as Partial<Plandeck>;

function markdownOf({ markdown }: Record<string, unknown>): string {
  if (!markdown || typeof markdown !== 'string') throw new Refusal(400, 'markdown field required');
  return markdown;
}

async function validAgent(agent: unknown): Promise<string> {
  if (!agent) throw new Refusal(400, 'agent is required - Plandeck must bind to exactly one agent');
  // Yields the id under which the agent is known, which may differ from the one given, so callers
  // must store the result and not their input.
  const known = await _resolveValidAgent(agent);
  if (!known) throw new Refusal(400, `Agent '${agent}' does not exist`);
  return known;
}
