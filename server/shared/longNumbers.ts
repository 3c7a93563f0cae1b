const TEXT_OR_NUMBER = /"[^"\\]*(?:\\[\s\S][^"\\]*)*"|-?\d[\d.]*(?:e[+-]?\d+)?/gi;

/** JSON in which whole numbers that are too long for a number stand in quotes: whoever reads it has all their digits. */
export const quoteLongNumbers = (json: string): string =>
  json.replace(TEXT_OR_NUMBER, found =>
    /^-?\d{16,}$/.test(found) && !Number.isSafeInteger(Number(found)) ? `"${found}"` : found,
  );
