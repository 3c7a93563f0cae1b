/** What the types of the language don't know yet. */
const exactJson = JSON as unknown as {
  rawJSON: (text: string) => unknown;
  parse: (
    json: string,
    read: (key: string, value: unknown, found: { source?: string }) => unknown,
  ) => unknown;
};

const parseWith = (keep: (digits: string) => unknown) => (json: string) =>
  exactJson.parse(json, (_, value, { source = '' }) =>
    typeof value === 'number' && /^-?\d{16,}$/.test(source) && !Number.isSafeInteger(value)
      ? keep(source)
      : value,
  );

/** Reads JSON; whole numbers that are too long for a number come as texts, with all their digits. */
export const parseExactly = parseWith(digits => digits);

/** Reads JSON for somebody who only writes it down again: such numbers are then still numbers, with all their digits. */
export const parseToPassOn = parseWith(exactJson.rawJSON);
