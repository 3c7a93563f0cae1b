import { hideSecrets } from '../server/shared/hideSecrets.ts';
import type { GatewayConfig, ModelParameters } from './configFile.ts';
import { findVendor, type Vendor } from './vendors.ts';

/** A model that requests can ask for. */
export interface Model {
  vendor: Vendor;
  parameters: ModelParameters;
  /** The parameters that its vendor has refused so far; later requests come without them. */
  refused: Set<string>;
}

/** A failure that is answered with an HTTP status; the user sees its text. */
export class GatewayError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Answers a function that finds a model by the name that requests ask for. */
export function indexModels({ models }: GatewayConfig): (name: unknown) => Model {
  const refused = new Map([...models.keys()].map(name => [name, new Set<string>()]));
  return name => {
    const parameters = models.get(String(name));
    if (!parameters) throw new GatewayError(404, `The model gateway has no model "${name}"`);
    const vendor = findVendor(parameters);
    if (!vendor) {
      throw new GatewayError(404, `"${parameters.model}" has no known vendor: give the model a base URL`);
    }
    return { vendor, parameters, refused: refused.get(String(name))! };
  };
}

export function withoutSecrets(
  text: string,
  { api_key: key, extra_headers: headers }: ModelParameters,
): string {
  return hideSecrets(text, [key, ...Object.values(headers ?? {})]);
}
