import type { ToolServices } from '../../runtime/tools/definition.ts';
import * as triggers from '../hooks/index.ts';
import { updatePlandeck } from '../plandecks/index.ts';
import { send } from './queue.ts';
import * as subagents from './subagentManager/index.ts';

/** What the tools of every agent reach in the services, which stand above them. */
export const toolServices: ToolServices = { subagents, updatePlandeck, triggers, send };
