// Takes over the configuration that a company has prepared, from the folder given as the one argument. The
// running backend calls it after each start until all has been taken over once. The folder may hold
//   app.json     settings, such as {"companyServer": {"serverUrl": "https://…"}}
//   member.json  who works here, as the company's server knows them: the texts "company_id", "member_id",
//                "member_name", "role", "device_token" and "server_url"; if need be also the texts "customer_id"
//                and "user_id" and the list "teams_json"
//   models.json  {"llms": [models], "activeLlmId": "…"}, added to the user's own models
//   mcp.json     [MCP servers], of which those with a new name are added
//   agents/      agent files, and skills/ skill folders, of which the missing ones are copied
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';

const folder = process.argv[2];
const dataDir = (process.env.VANTREL_DATA_DIR || '~/.vantrel').replace(/^~(?=\/)/, homedir());

function read(file) {
  const text = readFileSync(file, 'utf8');
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own words quote the file, and the log would keep the keys in it.
    throw new Error(`${basename(file)} is no valid JSON`);
  }
}

/** Owner-only, and whole or not at all: the backend reads these files at the same time. */
function write(file, value) {
  writeFileSync(`${file}.new`, JSON.stringify(value, null, 2), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

async function callBackend(path, body) {
  const address = `http://127.0.0.1:${readFileSync(join(dataDir, '.server-port'), 'utf8')}${path}`;
  const response = await fetch(address, {
    method: body ? 'POST' : 'GET',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${process.env.MORLITH_API_KEY ?? ''}`,
    },
    body: body && JSON.stringify(body),
  });
  if (!response.ok) throw new Error(`The backend answered ${response.status}: ${await response.text()}`);
  return response.json();
}

function addSettings(file) {
  const settings = join(dataDir, 'config', 'app.json');
  write(settings, { ...read(settings), ...read(file) });
}

async function addModels(file) {
  const { llms: added, ...others } = read(file);
  const { llms: own = [] } = await callBackend('/api/crewai/config');
  const kept = own.filter(model => !added.some(({ id }) => id === model.id));
  await callBackend('/api/crewai/config', { ...others, llms: [...added, ...kept] });
}

async function addMcpServers(file) {
  const { servers: own } = await callBackend('/api/crewai/mcp/servers');
  const add = async server => {
    if (!own.some(({ name }) => name === server.name)) await callBackend('/api/crewai/mcp/servers', server);
  };
  return takeOver(read(file).map(server => [`mcp.json: ${server.name}`, () => add(server)]));
}

function copyMissing(name) {
  mkdirSync(join(dataDir, name), { recursive: true });
  const copy = entry => {
    const target = join(dataDir, name, entry);
    if (existsSync(target)) return;
    cpSync(join(folder, name, entry), `${target}.new`, { recursive: true });
    renameSync(`${target}.new`, target);
  };
  return takeOver(readdirSync(join(folder, name)).map(entry => [`${name}/${entry}`, () => copy(entry)]));
}

const record = join(dataDir, 'enterprise-setup-done.json');
/** What this start or an earlier one has taken over: the user may have changed it since. */
const done = new Set(existsSync(record) ? read(record).done : []);

/** Takes over each part that isn't yet, whatever is wrong with the others; answers whether all are now. */
async function takeOver(parts) {
  for (const [name, take] of parts.filter(([name]) => !done.has(name))) {
    try {
      if ((await take()) !== false) done.add(name);
    } catch (error) {
      console.error(`[Enterprise setup] ${name} was not taken over: ${error.message}`);
    }
  }
  return parts.every(([name]) => done.has(name));
}

const parts = {
  'app.json': addSettings,
  'member.json': file => callBackend('/api/company/member', read(file)),
  'models.json': addModels,
  'mcp.json': addMcpServers,
  agents: () => copyMissing('agents'),
  skills: () => copyMissing('skills'),
};
const completed = await takeOver(
  Object.entries(parts)
    .filter(([name]) => existsSync(join(folder, name)))
    .map(([name, take]) => [name, () => take(join(folder, name))]),
);
write(record, { completed, done: [...done], at: new Date().toISOString() });
if (!completed) process.exitCode = 1;
