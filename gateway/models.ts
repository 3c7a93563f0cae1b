import { findVendor, type Vendor } from '../server/runtime/llmProxy/vendors.ts';
import { hideSecrets } from '../server/shared/hideSecrets.ts';
import type { GatewayConfig, ModelParameters } from './configFile.ts';
import { knownRefusals } from './refusedParameters.ts';

/** A model that requests can ask for. */
export interface Model {
  vendor: Vendor;
  parameters: ModelParameters;
  /** What its vendor is known to refuse, or has refused so far; requests come without it. */
  refused: Set<string>;
}

/** A failure that is answered with an HTTP status; the user sees its text. */
export class GatewayError extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, message: string, code = 'gateway_error') {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** Answers a function that finds a model by the name that requests ask for. */
export function indexModels({ models }: GatewayConfig): (name: string) => Model {
  const index = new Map<string, Model>();
  for (const [name, parameters] of models) {
    const vendor = findVendor(parameters.model, parameters.api_base);
    if (vendor) index.set(name, { vendor, parameters, refused: knownRefusals(parameters.model) });
  }
  return name => {
    const model = index.get(name);
    if (model) return model;
    const homeless = models.get(name);
    throw new GatewayError(
      404,
      homeless
        ? `"${homeless.model}" has no known vendor: give the model a base URL`
        : `The model gateway has no model "${name}"`,
    );
  };
}

export function secretsOf({ api_key: key, extra_headers: headers }: ModelParameters): string[] {
  return [key, ...Object.values(headers ?? {})];
}

export function withoutSecrets(text: string, parameters: ModelParameters): string {
  return hideSecrets(text, secretsOf(parameters));
}
