const TEXT_OR_NUMBER = /"[^"\\]*(?:\\[\s\S][^"\\]*)*"|-?\d[\d.]*(?:e[+-]?\d+)?/gi;

/** JSON in which whole numbers that are too long for a number stand in quotes: whoever reads it has all their digits. */
export const quoteLongNumbers = (json: string): string =>
  json.replace(TEXT_OR_NUMBER, found =>
    /^-?\d{16,}$/.test(found) && !Number.isSafeInteger(Number(found)) ? `"${found}"` : found,
  );

/** What the types of the language don't know yet. */
const exactJson = JSON as unknown as {
  rawJSON: (text: string) => unknown;
  parse: (
    json: string,
    read: (key: string, value: unknown, found: { source?: string }) => unknown,
  ) => unknown;
};

/** Reads JSON for somebody who only writes it down again: such numbers are then still numbers, with all their digits. */
export const parseToPassOn = (json: string): unknown =>
  exactJson.parse(json, (_, value, { source = '' }) =>
    typeof value === 'number' && /^-?\d{16,}$/.test(source) && !Number.isSafeInteger(value)
      ? exactJson.rawJSON(source)
      : value,
  );
