import { createReadStream } from 'node:fs';

interface Found {
  /** The member of the file's object in which it stands, or whose value it is. */
  member: string;
  value: unknown;
}

/**
 * What stands in the lists of a JSON file that may be larger than the memory, and the other members that are asked for:
 * piece by piece, with time for others in between. Throws for what is no JSON.
 */
export async function* readJsonLists(
  file: string,
  lists: string[],
  members: string[] = [],
): AsyncGenerator<Found[]> {
  const { JSONParser } = await import('@streamparser/json');
  const paths = [...lists.map(name => `$.${name}.*`), ...members.map(name => `$.${name}`)];
  const parser = new JSONParser({ paths, keepStack: false, stringBufferSize: 64 * 1024 });
  let found: Found[] = [];
  parser.onValue = ({ key, value, stack }) => found.push({ member: String(stack[1]?.key ?? key), value });
  for await (const part of createReadStream(file)) {
    parser.write(part);
    yield found;
    found = [];
  }
  if (!parser.isEnded) parser.end();
}
