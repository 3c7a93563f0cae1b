import { isRecord } from '../../../shared/isRecord.ts';
import { cleanSchema, type Schema } from './cleanSchema.ts';
import { joinAlternatives } from './joinAlternatives.ts';

/** What a tool takes, in a form that every model's provider accepts. */
export interface Parameters {
  schema: Schema;
  /** What the tool itself calls the parameters that had to be renamed. */
  ownNames: Record<string, string>;
}

/** Others are refused, and with them all requests of the agent. */
const USABLE_NAME = /^[\w.-]{1,64}$/;

/** Null for a schema that can't be brought into such a form. */
export function readParameters(inputSchema: Schema): Parameters | null {
  const joined = joinAlternatives(inputSchema);
  if (!joined) return null;
  const { properties, required, ...rest } = cleanSchema(joined, joined);
  const given = Object.entries(isRecord(properties) ? properties : {});

  const names = new Map<string, string>();
  const isTaken = (name: string) =>
    given.some(([other]) => other === name) || names.values().some(other => other === name);
  for (const [name] of given) names.set(name, USABLE_NAME.test(name) ? name : usableName(name, isTaken));
  return {
    schema: {
      ...rest,
      type: 'object',
      properties: Object.fromEntries(given.map(([name, schema]) => [names.get(name), schema])),
      ...(Array.isArray(required) && {
        required: required.flatMap((name: string) => names.get(name) ?? []),
      }),
    },
    ownNames: Object.fromEntries(
      [...names].filter(([own, name]) => own !== name).map(([own, name]) => [name, own]),
    ),
  };
}

/** The same name without what is refused; those that come out alike are told apart by a number. */
export function usableName(name: string, isTaken: (name: string) => boolean): string {
  const base = name.replace(/[^\w-]/g, '_').slice(0, 60) || '_';
  let usable = base;
  for (let n = 2; isTaken(usable); n++) usable = `${base}_${n}`;
  return usable;
}
