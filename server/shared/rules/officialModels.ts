/** What the stored names of official models begin with; the page has a badge in its place, in the user's language. */
const OFFICIAL = '官方 · ';

export const officialName = (name: string): string => OFFICIAL + name;

export const withoutOfficial = (name = ''): string =>
  name.startsWith(OFFICIAL) ? name.slice(OFFICIAL.length) : name;

/** The company's models come first, whatever was saved last. */
export const officialFirst = <Entry extends { officialChannel?: boolean }>(entries: Entry[]): Entry[] =>
  entries.toSorted((a, b) => Number(b.officialChannel ?? false) - Number(a.officialChannel ?? false));
