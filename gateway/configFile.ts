/** How one model is reached, as the configuration file has it. */
export interface ModelParameters {
  /** Provider prefix, slash and the vendor's name of the model. */
  model: string;
  api_key: string;
  api_base?: string;
  thinking?: object;
  /** Further members of the request. */
  extra_body?: Record<string, unknown>;
  reasoning_effort?: string;
  /** Parameters that the generic OpenAI road passes on beyond those that every endpoint knows. */
  allowed_openai_params?: string[];
  extra_headers?: Record<string, string>;
}

export interface GatewayConfig {
  masterKey: string;
  /** By the name that requests ask for. */
  models: Map<string, ModelParameters>;
}

interface Members {
  [name: string]: unknown;
}

/** Indentation, the dash of a list item, the name, and the value if it has one of its own. */
const LINE = /^( *)(- )?("(?:[^"\\]|\\.)*"|\w+):(?: (.+))?$/;

/**
 * Reads the file that the backend writes: YAML with one member a line, nested by two spaces each, whose values
 * are valid JSON.
 */
export function parseConfig(text: string): GatewayConfig {
  const root: Members = {};
  const models: Members[] = [];
  /** The maps that a line may belong to, by the indentation of their members. */
  const open = [{ indent: 0, map: root }];
  for (const line of text.split('\n').filter(line => line.trim())) {
    const match = LINE.exec(line);
    // The line itself may hold a key, and this text ends in a log.
    if (!match) throw new Error('The configuration file has a line that can’t be read');
    const [, spaces = '', dash, name = '', value] = match;
    while (open.at(-1)!.indent > spaces.length) open.pop();
    if (dash) {
      const model: Members = {};
      models.push(model);
      open.push({ indent: spaces.length + 2, map: model });
    }
    const { indent, map } = open.at(-1)!;
    const member: unknown = value === undefined ? {} : JSON.parse(value);
    map[name.startsWith('"') ? JSON.parse(name) : name] = member;
    if (value === undefined) open.push({ indent: indent + 2, map: member as Members });
  }
  const { master_key: masterKey } = (root['general_settings'] ?? {}) as Members;
  if (typeof masterKey !== 'string' || !masterKey)
    throw new Error('The configuration file has no master key');
  return {
    masterKey,
    models: new Map(
      models.map(model => [
        String(model['model_name']),
        model['litellm_params'] as unknown as ModelParameters,
      ]),
    ),
  };
}
