/** What the stored names of official models begin with; the page has a badge in its place, in the user's language. */
const OFFICIAL = '官方 · ';

export const officialName = (name: string): string => OFFICIAL + name;

export const withoutOfficial = (name = ''): string =>
  name.startsWith(OFFICIAL) ? name.slice(OFFICIAL.length) : name;
