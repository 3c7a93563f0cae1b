import type { Page } from 'playwright-core';
import type { ToolSchema } from '../server/runtime/llm/types.ts';
import { withModel } from './chat.ts';
import { startModelServer } from './modelServer.ts';

/** An agent that does what the test says: in the browser of its chat, or with another family of tools. */
export async function startAgent(family = 'agent_browser') {
  const model = await startModelServer();
  const options = withModel(model, { agents: ['ann', 'bob'] });
  return {
    options,
    /** What its model was last offered. */
    tools: (): ToolSchema[] => model.requests.findLast(({ body }) => body.tools)!.body.tools,
    /** The agent does this one thing; answers what its tool has told it. */
    async use(page: Page, tool: string, args: object): Promise<any> {
      const result = Promise.withResolvers<string>();
      let hasCalled = false;
      model.answerAlways(({ body }) => {
        const last = body.messages.at(-1);
        if (last.role !== 'tool') {
          hasCalled = true;
          return [{ toolCall: { name: `${family}_${tool}`, arguments: args } }];
        }
        // The turn before may still ask about what it was told.
        if (hasCalled) result.resolve(last.content);
        return 'Done';
      });
      const message = {
        agentId: 'CrewAI:ann',
        chatSessionId: 'p2p-CrewAI:ann',
        content: 'Go on',
        mode: 'wait',
      };
      await page.evaluate(
        body =>
          fetch('/api/message/send', {
            method: 'POST',
            body,
            headers: { 'Content-Type': 'application/json' },
          }),
        JSON.stringify(message),
      );
      const told = await result.promise;
      return told.startsWith('{') ? JSON.parse(told) : told;
    },
    [Symbol.asyncDispose]: () => model.close(),
  };
}
export type BrowsingAgent = Awaited<ReturnType<typeof startAgent>>;

/** The agent finds an element by its text, and does something to it. */
export async function act(agent: BrowsingAgent, page: Page, action: string, text: string, more: object = {}) {
  const { elements } = await agent.use(page, 'snapshot', { text });
  const { ref } = elements.find((element: any) => element.text === text);
  return agent.use(page, 'act', { action_json: JSON.stringify({ action, ref, ...more }) });
}
