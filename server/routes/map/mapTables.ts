/*
 * Answers the HTTP requests about business tables: their fields, their rows, jobs run over rows,
 * and the files that rows name. Handlers check the shape of what was sent, throw a `Refusal` where
 * they can't go on, and leave reading and writing to the map service. Ids that `isTeamId`
 * recognises belong to a team: the routes that change an existing table or its fields refuse them
 * first, and a batch on such a table goes to `teamWork` instead of the local workflow. Writes to
 * single rows add what `told` reports about passing the change on.
 */
import { resolve } from 'node:path';
import type { Express } from 'express';
import { DATA_DIR, UPLOADS_DIR } from '../../config.ts';
import * as map from '../../services/map/index.ts';
import { teamWork } from '../../services/teamWork.ts';
import { startWorkflow } from '../../services/workflow/index.ts';
import type { TableRow } from '../../shared/records/tables.ts';
import type { SentFact } from '../../shared/records/twinReplica.ts';
import { Refusal } from '../../shared/refusal.ts';
import { isTeamId, readTeamId } from '../../shared/rules/tables/teamId.ts';
import { APP_DATA_ROOT } from '../../storage/appWorkspace.ts';
import { sendStoredFile } from '../files/storedFile.ts';
import { expectShapes } from '../input.ts';

/**
 * `findTableFile` uses these both as the allowed beginnings of a path and as the root it hands to
 * the file lookup.
 */
const FILE_FOLDERS = [UPLOADS_DIR, APP_DATA_ROOT];

/** The business tables: what their fields are, and the rows that the user and the agents work on. */
export function setupMapTablesRoutes(app: Express): void {
  app.get('/api/map/tables', (req, res) => {
    const { nodeId, businessId } = req.query;
    res.json({ success: true, tables: map.listTables(textOf(nodeId), textOf(businessId)) });
  });
  app.get('/api/map/tables/:id', (req, res) => {
    const table = map.getTable(req.params.id);
    if (!table) throw new Refusal(404, 'table not found');
    res.json({ success: true, table });
  });
  app.post('/api/map/tables', (req, res) => {
    const expected = { nodeId: 'text', name: 'text', icon: 'text', fields: 'list' } as const;
    const { nodeId, name, icon, fields } = expectShapes(req.body, expected);
    if (!nodeId) throw new Refusal(400, 'nodeId required');
    if (!name?.trim()) throw new Refusal(400, 'name required');
    res.json({ success: true, ...map.createTable({ nodeId, name: name.trim(), icon, fields }) });
  });
  app.patch('/api/map/tables/:id', (req, res) => {
    const { id } = req.params;
    refuseTeam('table', id);
    const { name, icon } = expectShapes(req.body, { name: 'text', icon: 'text' });
    // The presence of the key decides, not its value: a body that mentions `fields` takes the
    // schema update, which saves name and fields together.
    if ('fields' in req.body) map.updateTableSchema(id, { name, fields: req.body.fields });
    else map.updateTable(id, { name, ...('icon' in req.body && { icon }) });
    res.json({ success: true });
  });
  app.delete('/api/map/tables/:id', (req, res) => {
    refuseTeam('table', req.params.id);
    map.deleteTable(req.params.id);
    res.json({ success: true });
  });
  app.get('/api/map/tables/:id/aggregate', (req, res) => {
    res.json({ success: true, ...map.aggregate(req.params.id, textOf(req.query.q) ?? '') });
  });

  app.post('/api/map/tables/:id/fields', (req, res) => {
    refuseTeam('table', req.params.id);
    res.json({ success: true, id: map.addField(req.params.id, req.body) });
  });
  app.patch('/api/map/fields/:id', (req, res) => {
    refuseTeam('field', req.params.id);
    map.updateField(req.params.id, req.body);
    res.json({ success: true });
  });
  app.get('/api/map/fields/:id/use', (req, res) => {
    res.json({ success: true, rows: map.countValues(req.params.id) });
  });
  app.delete('/api/map/fields/:id', (req, res) => {
    refuseTeam('field', req.params.id);
    map.deleteField(req.params.id);
    res.json({ success: true });
  });

  setupRowRoutes(app);
  setupBatchRoute(app);

  app.get('/api/map/files', async (req, res, next) => {
    const { path } = req.query;
    if (typeof path !== 'string' || !path) throw new Refusal(400, 'path required');
    // Resolving first removes any ".." segments, so the folder check sees the real target. An
    // absolute path replaces the data folder and meets the same check.
    const file = await findTableFile(resolve(DATA_DIR, path));
    sendStoredFile(res, next, file);
  });
}

function setupRowRoutes(app: Express): void {
  app.get('/api/map/tables/:id/rows', (req, res) => {
    const { ids, shared, filters, q, sort, group, limit, offset } = req.query;
    // A list of ids takes precedence: filters, search, sorting and limits are then ignored. The
    // return matters, as the listing below would otherwise answer a second time.
    if (typeof ids === 'string') {
      const read = shared ? map.readSharedRows : map.readRows;
      return void res.json({
        success: true,
        rows: map.withFileNames(read(req.params.id, ids.split(','))),
      });
    }
    // Limit and offset are left out when absent or empty, but "0" is a non-empty text and gets
    // through as 0. A value such as "1.5" is passed on as a number, and the service refuses it.
    const rows = map.listRows(req.params.id, {
      filters: readFilters(filters),
      q: textOf(q),
      sort: textOf(sort),
      group: textOf(group),
      ...(limit && { limit: Number(limit) }),
      ...(offset && { offset: Number(offset) }),
    });
    res.json({ success: true, rows: map.withFileNames(rows) });
  });
  app.get('/api/map/tables/:id/titles', (req, res) => {
    res.json({ success: true, titles: map.listTitles(req.params.id) });
  });
  app.post('/api/map/tables/:id/rows', async (req, res) => {
    const { values } = expectShapes(req.body, { values: 'object' });
    // The id is split off because `told` would drop it.
    const { id, ...sent } = await map.createRow(req.params.id, values ?? {});
    res.json({ success: true, id, ...told(sent) });
  });
  app.post('/api/map/tables/:id/rows/batch-update', async (req, res) => {
    const { rowIds, values } = expectShapes(req.body, { rowIds: 'list', values: 'object' });
    if (!rowIds?.length) throw new Refusal(400, 'rowIds required');
    res.json({ success: true, ...(await map.updateRows(req.params.id, rowIds, values ?? {})) });
  });
  app.get('/api/map/rows/:id', (req, res) => {
    // `withFileNames` works on lists, so the single row is wrapped and unwrapped again.
    const [row] = map.withFileNames([existingRow(req.params.id)]);
    res.json({ success: true, row });
  });
  app.patch('/api/map/rows/:id', async (req, res) => {
    const { values } = expectShapes(req.body, { values: 'object' });
    // Answers 404 for an unknown row before anything is written.
    const { id } = existingRow(req.params.id);
    // Warnings stay outside `told`, so the answer carries them even when the list is empty.
    const { warnings, ...sent } = await map.updateRow(id, values ?? {});
    res.json({ success: true, ...told(sent), warnings });
  });
  app.delete('/api/map/rows/:id', async (req, res) => {
    const sent = await map.deleteRow(existingRow(req.params.id).id);
    res.json({ success: true, ...told(sent) });
  });
  app.post('/api/map/rows/:id/transition', async (req, res) => {
    const { set, spawn } = expectShapes(req.body, { set: 'object', spawn: 'object' });
    const { id } = existingRow(req.params.id);
    // What lies inside `spawn` needs a check of its own. Without `spawn` both constants stay
    // empty, and the service is asked for the change of this row alone.
    const next = spawn && expectShapes(spawn, { tableId: 'text', values: 'object' });
    const target = next && { tableId: next.tableId ?? '', values: next.values };
    res.json({ success: true, ...(await map.transitionRow(id, { set, spawn: target })) });
  });
}

/** Runs a job for each of some rows, in the background. */
function setupBatchRoute(app: Express): void {
  app.post('/api/map/tables/:id/run-batch', (req, res) => {
    const { id } = req.params;
    // Team tables branch off before the check below, since their requests have other fields;
    // `startTeamBatch` checks the raw body itself.
    if (isTeamId('table', id)) return void res.json({ success: true, ...startTeamBatch(id, req.body) });
    const request = expectShapes(req.body, {
      mountId: 'text',
      jobId: 'text',
      rowIds: 'texts',
      filters: 'object',
      inputMapping: 'object',
      returnToAgentId: 'text',
    });
    const { mountId, jobId, rowIds, filters, returnToAgentId } = request;
    const inputMapping = (request.inputMapping ?? {}) as Record<string, string>;
    const rows = { rowIds, filters };
    const drive = { mountId, jobId, ...rows, inputMapping, returnToAgentId };
    // The service receives the function that starts workflows as an argument. Its result is spread
    // without an await, so it must be a plain object and not a promise.
    res.json({ success: true, ...map.driveTable(id, drive, startWorkflow) });
  });
}

/** The work is asked of the team, and done here if somebody here can do it. */
function startTeamBatch(id: string, body: Record<string, unknown>) {
  const table = map.getTable(id);
  if (!table) throw new Refusal(404, 'table not found');
  const request = expectShapes(body, {
    ...{ capabilityKey: 'text', actionKey: 'text', mountId: 'text', rowIds: 'texts' },
    ...{ filters: 'object', input: 'object', inputMapping: 'object', outputMapping: 'object' },
  });
  const mount = request.mountId ? readTeamId('binding', request.mountId) : null;
  // A mount that was named must be bound to the same twin as the table. Without one this check is
  // skipped, and the body has to name the capability.
  if (request.mountId && mount?.twinId !== table.teamTwinId) {
    throw new Refusal(400, 'mount cannot drive this team table');
  }
  // The first key of the binding wins over a `capabilityKey` in the body.
  const capabilityKey = mount?.keys[0] ?? request.capabilityKey;
  if (!capabilityKey) throw new Refusal(400, 'capabilityKey or team binding mountId required');
  const mappings = {
    inputMapping: request.inputMapping as Record<string, string> | null,
    outputMapping: request.outputMapping as Record<string, string> | null,
  };
  // `capabilityKey` has to follow the spread of the request, or the body's own key would replace
  // the one from the binding. A null `idempotent` becomes undefined.
  const options = { ...request, ...mappings, capabilityKey, idempotent: body.idempotent ?? undefined };
  return teamWork.startBatch(table.teamTwinId!, id, options);
}

/**
 * Repeated or nested query parameters arrive as lists or objects; they count as absent here.
 */
const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

function readFilters(text: unknown): Record<string, unknown> | null {
  if (!text) return null;
  // Broken JSON and a wrong shape both end in the catch and become a 400 with their message. Types
  // survive the parsing: {"f":5} filters by the number 5, which doesn't match the text "5".
  try {
    return expectShapes({ filters: JSON.parse(String(text)) }, { filters: 'object' }).filters ?? null;
  } catch (error) {
    throw new Refusal(400, (error as Error).message);
  }
}

function existingRow(id: string): TableRow {
  const row = map.getRow(id);
  if (!row) throw new Refusal(404, 'row not found');
  return row;
}

/** Whether the team has a change already; nothing of the user's own rows. */
function told({ factId, syncStatus, error, isForbidden }: Partial<SentFact>): object {
  const sent = { factId, syncStatus, error, isForbidden };
  // Drops whatever is empty or false: a fact id with `isForbidden` false leaves just the id. If
  // nothing was sent on, the spread adds no keys to the answer.
  return Object.fromEntries(Object.entries(sent).filter(([, value]) => value));
}

function refuseTeam(kind: 'table' | 'field', id: string): void {
  // The service builds the error and this line throws it, so callers must come here before they
  // change anything.
  if (isTeamId(kind, id)) throw map.refuseTeamShell();
}

/** A file that a row may name: what was uploaded, and what apps have made. */
async function findTableFile(path: string): Promise<string> {
  const folder = FILE_FOLDERS.find(each => path.startsWith(each));
  // A path outside both folders gets its reason here, without a look at the disk.
  const file = folder ? await map.findFile(folder, path) : { reason: 'outside' };
  if (typeof file === 'string') return file;
  // Only a missing file is a 404. Every other reason is a 403, such as a folder or a link that
  // leads out.
  throw file.reason === 'missing' ? new Refusal(404, 'not found') : new Refusal(403, 'forbidden');
}
