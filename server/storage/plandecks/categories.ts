import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import { isDamagedJsonFile, readJsonFile, replaceFile, writeJsonFile } from '../jsonFile.ts';
import { changePlandecks, listPlandecks } from './cards.ts';

const FILE = join(CONFIG_DIR, 'plandeck-categories.json');

interface Categories {
  /** In the order in which they were added. */
  categories: string[];
  /** As the user has arranged them; it need not hold every name. */
  order: string[];
}

export const listCategories = (): string[] => read().categories;

export const getCategoryOrder = (): string[] => read().order;

export function setCategoryOrder(order: unknown): string[] {
  if (!Array.isArray(order)) throw new Error('order must be an array');
  write({ ...read(), order });
  return order;
}

export function addCategory(name: unknown): string {
  const added = trimmed(name);
  if (!added) throw new Error('Category name is required');
  const { categories, order } = read();
  refuseKnown(added, categories);
  write({ categories: [...categories, added], order });
  return added;
}

export function deleteCategory(name: unknown): void {
  const removed = trimmed(name);
  if (!removed) throw new Error('Category name is required');
  if (listPlandecks().some(({ category }) => category === removed)) {
    throw new Error(`Cannot delete category "${removed}": Plandecks are still using it`);
  }
  const { categories, order } = read();
  if (!categories.includes(removed)) throw new Error(`Category "${removed}" not found`);
  const without = (names: string[]) => names.filter(other => other !== removed);
  write({ categories: without(categories), order: without(order) });
}

/** Takes the cards of the category along. */
export function renameCategory(oldName: unknown, newName: unknown): string {
  const [from, to] = [trimmed(oldName), trimmed(newName)];
  if (!from || !to) throw new Error('Category names are required');
  if (from === to) return to;
  const { categories, order } = read();
  if (!categories.includes(from)) throw new Error(`Category "${from}" not found`);
  refuseKnown(to, categories);
  changePlandecks(card => card.category === from && { ...card, category: to });
  const renamed = (names: string[]) => names.map(name => (name === from ? to : name));
  write({ categories: renamed(categories), order: renamed(order) });
  return to;
}

const trimmed = (name: unknown): string => (typeof name === 'string' ? name.trim() : '');

function refuseKnown(name: string, categories: string[]): void {
  if (categories.some(known => known.toLowerCase() === name.toLowerCase())) {
    throw new Error(`Category "${name}" already exists`);
  }
}

function read(): Categories {
  const { categories, order } = readJsonFile<Partial<Categories>>(FILE, () => ({}));
  return {
    // Older releases kept a bare list.
    categories: Array.isArray(categories) ? categories : readJsonFile<string[]>(FILE, () => []),
    order: Array.isArray(order) ? order : [],
  };
}

function write(categories: Categories): void {
  if (isDamagedJsonFile(FILE)) writeJsonFile(FILE, categories);
  else replaceFile(FILE, JSON.stringify(categories, null, 2));
}
