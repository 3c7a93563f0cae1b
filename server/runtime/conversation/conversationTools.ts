import type { RuntimeContext } from '../session/types.ts';
import { readArguments } from '../tools/index.ts';
import { executeReadOnlyTool, READ_TOOL, SEARCH_TOOL } from './review/tools.ts';
import type { ConversationScope } from './types.ts';

/** Lets the agent search and read its own past, in ordinary turns too. */
export function registerConversationTools(ctx: RuntimeContext, scope: ConversationScope): void {
  const { tools } = ctx;
  // Behind those that were registered before, as in every turn.
  unregisterConversationTools(ctx);
  for (const { function: schema } of [SEARCH_TOOL, READ_TOOL]) {
    tools.register(schema.name, {
      description: schema.description ?? '',
      parameters: schema.parameters ?? {},
      readArguments: written => readArguments({ parameters: schema.parameters ?? {} }, written),
      isPaged: true,
      execute: (args, { resultTokens }) =>
        executeReadOnlyTool(scope, schema.name, args, { tokenBudget: resultTokens }),
    });
  }
}

export function unregisterConversationTools({ tools }: RuntimeContext): void {
  for (const { function: schema } of [SEARCH_TOOL, READ_TOOL]) tools.unregister(schema.name);
}
