import { isRetryableStreamError } from '../llm/index.ts';
import type { ModelStream, WireMessage } from '../llm/types.ts';

const LEFT_OUT = '[图片已省略：当前模型无法接收]';

/**
 * A model that takes no pictures, or not this one, refuses every request that holds it, and so all that the user
 * says afterwards. Such a request is sent again without the pictures of earlier messages; about those of the
 * newest message the user has to hear.
 */
export function withoutRefusedPictures(stream: ModelStream): ModelStream {
  let areRefused = false;
  return async function* (request) {
    const messages = withoutEarlierPictures(request.messages);
    const lean = { ...request, messages };
    const hasEarlierPictures = messages.some((message, at) => message !== request.messages[at]);
    if (areRefused || !hasEarlierPictures) {
      yield* stream(lean);
      return;
    }
    let answered = false;
    try {
      for await (const chunk of stream(request)) {
        answered = true;
        yield chunk;
      }
      return;
    } catch (error) {
      if (answered || request.signal?.aborted || isRetryableStreamError(error)) throw error;
      console.log(`[agentLoop] ${request.model} refused the request: sent again without the older pictures`);
    }
    for await (const chunk of stream(lean)) {
      areRefused = true;
      yield chunk;
    }
  };
}

function withoutEarlierPictures(messages: WireMessage[]): WireMessage[] {
  const newestQuestion = messages.findLastIndex(({ role }) => role === 'user');
  return messages.map((message, at) => {
    const { content } = message;
    if (at >= newestQuestion || !Array.isArray(content)) return message;
    return { ...message, content: content.map(part => ('text' in part ? part.text : LEFT_OUT)).join('\n') };
  });
}
