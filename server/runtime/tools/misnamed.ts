import { ToolFailure } from '../session/toolRegistry.ts';
import type { BuiltinTool } from './definition.ts';

/** Tools for files take it for `file_path`, as most tools elsewhere call it so. */
const ALSO_KNOWN = 'path';

interface Schema {
  properties?: object;
  required?: string[];
}

/**
 * The same tool, which does nothing when it lacks an argument and has got another one that there isn't: it would write an
 * empty file, or find nothing, and call that done.
 */
export const refusingMisnamed = (tool: BuiltinTool): BuiltinTool => ({
  ...tool,
  async execute(args, call) {
    const { properties = {}, required = [] } = tool.parameters as Schema;
    const known = Object.keys(properties);
    const given = Object.keys(args).filter(name => args[name] !== undefined && args[name] !== null);
    const unknown = given.filter(name => !known.includes(name) && name !== ALSO_KNOWN);
    const isLacking = required.some(name => !given.includes(name)) || unknown.length === given.length;
    if (known.length > 0 && unknown.length > 0 && isLacking)
      throw new ToolFailure(`Error: there is no ${unknown.join(', ')}. Arguments: ${known.join(', ')}.`);
    return tool.execute(args, call);
  },
});
