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

/** Vendors repeat a refused key in their answers, and answers end in logs and on the screen. */
export function withoutSecrets(
  text: string,
  { api_key: key, extra_headers: headers }: ModelParameters,
): string {
  return [key, ...Object.values(headers ?? {})]
    .filter(secret => secret.length >= SHORTEST_SECRET)
    .reduce((rest, secret) => rest.replaceAll(secret, '***'), text);
}

const SHORTEST_SECRET = 8;
