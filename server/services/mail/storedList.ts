/** The list in a JSON column; what can't be read counts as empty. */
export function storedList<Item>(json: string | null): Item[] {
  try {
    const list: unknown = JSON.parse(json ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
