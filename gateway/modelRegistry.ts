import type { ModelCapabilities, ModelRegistry } from '../server/shared/records/models.ts';

/** Most tokens that a model reads, and that it writes (null where only the first bounds it); what it can do. */
type Facts = [model: string, reads: number, writes: number | null, abilities: string];

/** Hosted chat models by vendor, for a workbench that hasn't fetched a registry yet. */
const vendors: Record<string, Facts[]> = {
  openai: [
    ['gpt-5.2', 272_000, 128_000, 'vision tools reasoning none xhigh'],
    ['gpt-5.1', 272_000, 128_000, 'vision tools reasoning none'],
    ['gpt-5', 272_000, 128_000, 'vision tools reasoning minimal'],
    ['gpt-5-mini', 272_000, 128_000, 'vision tools reasoning minimal'],
    ['gpt-5-nano', 272_000, 128_000, 'vision tools reasoning minimal'],
    ['gpt-4.1', 1_047_576, 32_768, 'vision tools'],
    ['gpt-4.1-mini', 1_047_576, 32_768, 'vision tools'],
    ['gpt-4.1-nano', 1_047_576, 32_768, 'vision tools'],
    ['gpt-4o', 128_000, 16_384, 'vision tools'],
    ['gpt-4o-mini', 128_000, 16_384, 'vision tools'],
    ['o4-mini', 200_000, 100_000, 'vision tools reasoning'],
    ['o3', 200_000, 100_000, 'vision tools reasoning'],
    ['o3-mini', 200_000, 100_000, 'tools reasoning'],
  ],
  anthropic: [
    ['claude-opus-4-6', 200_000, 128_000, 'vision tools reasoning'],
    ['claude-sonnet-4-6', 200_000, 64_000, 'vision tools reasoning'],
    ['claude-opus-4-5', 200_000, 64_000, 'vision tools reasoning'],
    ['claude-sonnet-4-5', 200_000, 64_000, 'vision tools reasoning'],
    ['claude-haiku-4-5', 200_000, 64_000, 'vision tools reasoning'],
    ['claude-opus-4-1', 200_000, 32_000, 'vision tools reasoning'],
  ],
  gemini: [
    ['gemini-3-pro-preview', 1_048_576, 65_536, 'vision tools reasoning'],
    ['gemini-3-flash-preview', 1_048_576, 65_536, 'vision tools reasoning minimal'],
    ['gemini-2.5-pro', 1_048_576, 65_536, 'vision tools reasoning'],
    ['gemini-2.5-flash', 1_048_576, 65_536, 'vision tools reasoning none'],
    ['gemini-2.5-flash-lite', 1_048_576, 65_536, 'vision tools reasoning none'],
    ['gemini-2.0-flash', 1_048_576, 8192, 'vision tools'],
  ],
  deepseek: [
    ['deepseek-chat', 131_072, 8192, 'tools'],
    ['deepseek-reasoner', 131_072, 65_536, 'tools reasoning'],
  ],
  dashscope: [
    ['qwen3-max', 262_144, 65_536, 'tools'],
    ['qwen-plus', 1_000_000, 32_768, 'tools'],
    ['qwen-flash', 1_000_000, 32_768, 'tools'],
    ['qwen-turbo', 1_000_000, 16_384, 'tools'],
    ['qwen-max', 32_768, 8192, 'tools'],
    ['qwen3-coder-plus', 1_000_000, 65_536, 'tools'],
    ['qwen3-coder-flash', 1_000_000, 65_536, 'tools'],
    ['qwen3-vl-plus', 262_144, 32_768, 'vision tools'],
    ['qwen3-vl-flash', 262_144, 32_768, 'vision tools'],
    ['qwen-vl-max', 131_072, 8192, 'vision'],
  ],
  zai: [
    ['glm-5', 200_000, 128_000, 'tools reasoning'],
    ['glm-4.7', 200_000, 128_000, 'tools reasoning'],
    ['glm-4.7-flash', 200_000, 128_000, 'tools reasoning'],
    ['glm-4.6', 200_000, 128_000, 'tools reasoning'],
    ['glm-4.6v', 128_000, 32_000, 'vision tools reasoning'],
    ['glm-4.5', 128_000, 96_000, 'tools reasoning'],
    ['glm-4.5-air', 128_000, 96_000, 'tools reasoning'],
    ['glm-4.5-flash', 128_000, 96_000, 'tools reasoning'],
  ],
  moonshot: [
    ['kimi-k2.5', 262_144, null, 'vision tools reasoning'],
    ['kimi-k2-thinking', 262_144, null, 'tools reasoning'],
    ['kimi-k2-thinking-turbo', 262_144, null, 'tools reasoning'],
    ['kimi-k2-0905-preview', 262_144, null, 'tools'],
    ['kimi-k2-turbo-preview', 262_144, null, 'tools'],
    ['moonshot-v1-128k', 131_072, null, 'tools'],
  ],
  volcengine: [
    ['doubao-seed-1-8-251228', 262_144, 65_536, 'vision tools reasoning minimal'],
    ['doubao-seed-1-6-251015', 262_144, 32_768, 'vision tools reasoning minimal'],
    ['doubao-seed-1-6-flash-250828', 262_144, 32_768, 'vision tools reasoning'],
    ['doubao-seed-code-preview-251028', 262_144, 32_768, 'vision tools reasoning'],
  ],
  minimax: [
    ['MiniMax-M2.5', 204_800, null, 'tools reasoning'],
    ['MiniMax-M2.1', 204_800, null, 'tools reasoning'],
    ['MiniMax-M2', 204_800, null, 'tools reasoning'],
  ],
  mistral: [
    ['mistral-large-latest', 262_144, null, 'vision tools'],
    ['mistral-medium-latest', 131_072, null, 'vision tools'],
    ['mistral-small-latest', 131_072, null, 'vision tools'],
    ['codestral-latest', 256_000, null, 'tools'],
  ],
  xai: [
    ['grok-4-1-fast-reasoning', 2_000_000, null, 'vision tools'],
    ['grok-4-1-fast-non-reasoning', 2_000_000, null, 'vision tools'],
    ['grok-4', 256_000, null, 'vision tools'],
    ['grok-code-fast-1', 256_000, null, 'tools'],
  ],
  // Where a model's own name holds a slash, the vendor's prefix goes before it.
  groq: [
    ['groq/openai/gpt-oss-120b', 131_072, 65_536, 'tools reasoning'],
    ['groq/openai/gpt-oss-20b', 131_072, 65_536, 'tools reasoning'],
    ['llama-3.3-70b-versatile', 131_072, 32_768, 'tools'],
  ],
};

const abilityMembers: Record<string, keyof ModelCapabilities> = {
  vision: 'supports_vision',
  tools: 'supports_function_calling',
  reasoning: 'supports_reasoning',
  // Levels of reasoning besides the usual three.
  none: 'supports_none_reasoning_effort',
  minimal: 'supports_minimal_reasoning_effort',
  xhigh: 'supports_xhigh_reasoning_effort',
};

export const modelRegistry: ModelRegistry = Object.fromEntries(
  Object.entries(vendors).flatMap(([vendor, models]) =>
    models.map(([model, reads, writes, abilities]) => [
      model,
      {
        litellm_provider: vendor,
        mode: 'chat',
        max_input_tokens: reads,
        ...(writes && { max_output_tokens: writes }),
        ...Object.fromEntries(abilities.split(' ').map(ability => [abilityMembers[ability], true])),
      },
    ]),
  ),
);
