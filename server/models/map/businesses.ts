/*
 * Stores the two upper levels of the business map, businesses and the pipelines under them. Adding
 * a row makes a random id, takes its place from nextSort and answers the id; a change leaves
 * untouched what is null or absent; a removal names the one row by its id.
 */
import { randomUUID } from 'node:crypto';
import type { MapBusiness, MapPipeline } from '../../shared/records/map.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { nextSort } from '../nextSort.ts';

/**
 * Given out in turn by the sort of a new business that names no colour: of the eight, sort 9 takes
 * index 9 % 8 = 1, '#7B68D9'.
 */
const PALETTE = ['#3B82A6', '#7B68D9', '#4E917A', '#A87D4A', '#C97A7A', '#5B6AD7', '#6B7C93', '#5A8F6B'];

/** What is absent or null keeps its value. */
export interface Description {
  name?: string | null;
  description?: string | null;
}

export const getBusiness = (id: string): MapBusiness | null =>
  queryGet('SELECT * FROM map_businesses WHERE id = ?', [id]);

export const isBusinessName = (name: string): boolean =>
  queryGet('SELECT 1 FROM map_businesses WHERE name = ?', [name]) !== null;

export function addBusiness({ name, description, color }: Description & { color?: string | null }): string {
  const id = randomUUID();
  // Read once before the insert, because both the stored order and the default colour depend on
  // it.
  const sort = nextSort('map_businesses');
  queryRun('INSERT INTO map_businesses (id, name, description, color, sort) VALUES (?, ?, ?, ?, ?)', [
    id,
    name,
    description || null,
    color || PALETTE[sort % PALETTE.length],
    sort,
  ]);
  return id;
}

export function updateBusiness(
  id: string,
  { name, description, color }: Description & { color?: string | null },
): void {
  // COALESCE passes over null but not over empty text, so an empty description replaces the old
  // one here, while addBusiness stores it as null.
  queryRun(
    `UPDATE map_businesses SET name = COALESCE(?, name), description = COALESCE(?, description),
      color = COALESCE(?, color) WHERE id = ?`,
    [name, description, color, id],
  );
}

export function removeBusiness(id: string): void {
  queryRun('DELETE FROM map_businesses WHERE id = ?', [id]);
}

export const getPipeline = (id: string): MapPipeline | null =>
  queryGet('SELECT * FROM map_pipelines WHERE id = ?', [id]);

/**
 * Rows with the same sort fall back to their time of creation and then to rowid, so the order
 * stays the same from call to call.
 */
export const listPipelines = (businessId: string): MapPipeline[] =>
  queryAll('SELECT * FROM map_pipelines WHERE business_id = ? ORDER BY sort, created_at, rowid', [
    businessId,
  ]);

export function addPipeline(businessId: string, { name, description }: Description): string {
  const id = randomUUID();
  queryRun('INSERT INTO map_pipelines (id, business_id, name, description, sort) VALUES (?, ?, ?, ?, ?)', [
    id,
    businessId,
    name,
    description || null,
    nextSort('map_pipelines', 'business_id', businessId),
  ]);
  return id;
}

export function updatePipeline(id: string, { name, description }: Description): void {
  queryRun(
    'UPDATE map_pipelines SET name = COALESCE(?, name), description = COALESCE(?, description) WHERE id = ?',
    [name, description, id],
  );
}

export function removePipeline(id: string): void {
  queryRun('DELETE FROM map_pipelines WHERE id = ?', [id]);
}
