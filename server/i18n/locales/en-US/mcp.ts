/**
 * English texts for an MCP server that can't be started, reached or used. `commandIsLine` is for a
 * whole command line entered as the program: of `node server.js`, only `node` belongs under
 * "Command" and `server.js` goes under "Arguments".
 */
export default {
  programMissing: 'The program "{command}" was not found on this computer.',
  commandIsLine:
    'There is no program "{command}". Leave only its first word under "Command", and put each of the others on a line of its own under "Arguments".',
  noAnswer: 'The server did not answer in time.',
  ended: 'The program ended without a word ({code}).',
  loginNeeded: 'The server wants a login or a key (HTTP {status}). Enter it under "Headers".',
  workbench: 'The address leads to the workbench itself, which is no MCP server. Please check the URL.',
  httpStatus: 'The address answers with HTTP {status}. Please check the URL.',
  brokenToolList: 'The server answered with something that is no list of tools.',
  tooManyTools: 'The server offers more than {max} tools, which no model can choose from.',
};
