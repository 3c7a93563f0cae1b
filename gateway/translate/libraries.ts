import { pipeline, Readable } from 'node:stream';
import type { AnthropicProvider } from '@ai-sdk/anthropic';
import { refusal } from '../../server/runtime/llm/errors.ts';
import type { ForeignProtocol } from '../../server/runtime/llmProxy/vendors.ts';
import { readAnswer } from '../../server/shared/modelAnswer.ts';
import { callVendor } from '../callVendor.ts';
import type { ModelParameters } from '../configFile.ts';
import { GatewayError, type Model, secretsOf, withoutSecrets } from '../models.ts';
import { hideInStream, limitLines } from '../vendorStreams.ts';

/** What the vendors' libraries have in common: one form of request and of answer for all. */
export type VendorModel = ReturnType<AnthropicProvider['languageModel']>;
export type VendorRequest = Parameters<VendorModel['doStream']>[0];
export type Prompt = VendorRequest['prompt'];
export type PromptMessage = Prompt[number];
export type AnswerPart =
  Awaited<ReturnType<VendorModel['doStream']>>['stream'] extends ReadableStream<infer Part> ? Part : never;

interface Settings {
  baseURL: string;
  apiKey: string;
  headers?: Record<string, string>;
  fetch: typeof fetch;
}

/** The libraries that speak the protocols, each loaded at its first use. */
const LIBRARIES: Record<ForeignProtocol, (settings: Settings) => Promise<(model: string) => VendorModel>> = {
  anthropic: async settings => (await import('@ai-sdk/anthropic')).createAnthropic(settings),
  gemini: async settings => (await import('@ai-sdk/google')).createGoogle(settings),
};

export async function vendorModel(
  { vendor, parameters }: Model,
  protocol: ForeignProtocol,
): Promise<VendorModel> {
  const speak = await LIBRARIES[protocol]({
    baseURL: vendor.baseUrl,
    apiKey: parameters.api_key,
    headers: parameters.extra_headers,
    fetch: vendorFetch(parameters),
  });
  return speak(vendor.model);
}

/** Lets the libraries use the gateway's own connections, and tells all refusals in the same form. */
function vendorFetch(parameters: ModelParameters): typeof fetch {
  return async (input, init = {}) => {
    const answer = await callVendor(String(input), {
      headers: Object.fromEntries(new Headers(init.headers)),
      body: String(init.body),
      signal: init.signal ?? undefined,
    });
    const { statusCode = 502, headers } = answer;
    const type = headers['content-type'] ?? '';
    if (statusCode >= 300 || type.includes('text/html')) {
      const { status = statusCode, message, code } = refusal(statusCode, await readAnswer(answer));
      throw new GatewayError(status, withoutSecrets(message, parameters), code);
    }
    // What breaks it off reaches the reader as an error of the stream.
    const stream = pipeline(answer, limitLines(), hideInStream(secretsOf(parameters)), () => {});
    return new Response(Readable.toWeb(stream) as ReadableStream, {
      status: statusCode,
      headers: { 'Content-Type': type },
    });
  };
}
