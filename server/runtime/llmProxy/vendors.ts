import presets from '../../data/model-presets.json' with { type: 'json' };

/** The protocols that the gateway speaks with vendors. */
type Protocol = 'openai' | 'anthropic' | 'gemini';
/** Those that are translated: each needs its library in the gateway. */
export type ForeignProtocol = Exclude<Protocol, 'openai'>;

export interface Vendor {
  protocol: Protocol;
  /** Without a slash at its end. */
  baseUrl: string;
  /** The model's name at the vendor. */
  model: string;
  /** Whether that is the vendor itself, and not somebody who speaks its protocol too. */
  isOriginal: boolean;
}

/** The usual address of each vendor; all but two of them speak the OpenAI protocol. */
const BASE_URLS = new Map<string, string>([
  // A vendor's first preset is its general one.
  ...presets.map((preset): [string, string] => [preset.registryProvider, preset.baseUrl]).reverse(),
  ['zhipu', 'https://open.bigmodel.cn/api/paas/v4'],
  ['openrouter', 'https://openrouter.ai/api/v1'],
  ['groq', 'https://api.groq.com/openai/v1'],
  ['mistral', 'https://api.mistral.ai/v1'],
  ['xai', 'https://api.x.ai/v1'],
  ['together_ai', 'https://api.together.xyz/v1'],
  ['fireworks_ai', 'https://api.fireworks.ai/inference/v1'],
  ['cerebras', 'https://api.cerebras.ai/v1'],
  ['ollama', 'http://127.0.0.1:11434/v1'],
]);

/** Whose addresses are commonly given without the version at their end. */
const VERSIONS = new Map([
  ['anthropic', '/v1'],
  ['gemini', '/v1beta'],
  ['ollama', '/v1'],
]);

/** Whom a model string such as `openai/gpt-5` stands for; null when it has neither a known prefix nor an address. */
export function findVendor(model: string, address = ''): Vendor | null {
  const prefix = model.slice(0, model.indexOf('/'));
  const usual = BASE_URLS.get(prefix);
  // Names of models may hold slashes of their own.
  if (!usual) {
    return address ? { protocol: 'openai', baseUrl: trimmed(address), model, isOriginal: false } : null;
  }
  const baseUrl = trimmed(address || usual);
  return {
    protocol: prefix === 'anthropic' || prefix === 'gemini' ? prefix : 'openai',
    baseUrl: /\/v\d\w*$/.test(baseUrl) ? baseUrl : baseUrl + (VERSIONS.get(prefix) ?? ''),
    model: model.slice(prefix.length + 1),
    isOriginal: URL.parse(baseUrl)?.host === new URL(usual).host,
  };
}

const trimmed = (address: string) => address.trim().replace(/\/+$/, '');
