import { test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';

const { call } = agentTools();
test('t', async () => {
  process.stderr.write(
    `\nRESULT ${await call('shell_command', { command: 'echo Listening on http://localhost:5173; sleep 100' })}\n`,
  );
}, 80000);
