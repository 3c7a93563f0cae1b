import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

/** The folder of the backend's own modules and data folders: `server/` in the source, `build/` when built. */
export const SERVER_DIR = import.meta.dirname;
/** The folder that holds the backend's folder, the built page and the scripts. */
export const APP_DIR = resolve(SERVER_DIR, '..');

/** A program or thread that runs beside the backend: its source, or what was built of it. */
export function programFile(source: string): string {
  const isBuilt = !import.meta.filename.endsWith('.ts');
  return join(SERVER_DIR, isBuilt ? source.replace(/\.ts$/, '.js') : source);
}

const { env } = process;
const { resourcesPath } = process as unknown as { resourcesPath?: string };

/** All that the workbench runs, the desktop shell included. */
export const PROGRAM_DIRS = [APP_DIR, ...(resourcesPath ? [dirname(resourcesPath)] : [])];

export const IS_DEV = env.VANTREL_ENV !== 'production';
/** 0 lets the system choose a free port. */
export const PORT = Number(env.PORT || (IS_DEV ? 4000 : 0));
/** Where the backend listened the last time, when the desktop shell has taken the file that says so. */
export const LAST_PORT = Number(env.VANTREL_LAST_PORT || 0);
export const API_KEY = env.MORLITH_API_KEY ?? '';
/** Where the backend finds its own API when that isn't the port it listens on, such as behind a proxy. */
export const NODE_API_URL = env.VANTREL_NODE_API_URL ?? '';
/** Writes the start of every turn's messages to a file. */
export const DEBUG_MESSAGES = Boolean(env.DEBUG_MESSAGES);
/** Takes the programs that mini apps bring for another machine, to try them where theirs can't be had. */
export const APP_PLATFORM = env.VANTREL_APP_PLATFORM ?? '';
/** Whether this process tries one mini app, in a data directory that is there for this alone. */
export const IS_CLEAN_ROOM = env.VNXAPP_CLEAN_ROOM === '1' && Boolean(env.VANTREL_DATA_DIR);
/** How long a step of a job may be worked on, */
export const STEP_TIMEOUT_MS = Number(env.VANTREL_STEP_TIMEOUT_MS || 3_600_000);
/** and how often its agent is reminded that it isn't finished. */
export const NUDGE_MAX = Number(env.VANTREL_STEP_NUDGE_MAX || 3);
export const IS_DESKTOP = Boolean(env.VANTREL_DESKTOP);
/** What the operating system, or the desktop shell in its place, reports as the user's language. */
export const SYSTEM_LOCALE = env.VANTREL_LOCALE || env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
/** Where the online help is, when that isn't the product's own place; "{locale}" in it stands for the language. */
export const HELP_URL = env.VANTREL_HELP_URL ?? '';
export const ENTERPRISE_CONFIG_DIR = env.VANTREL_ENTERPRISE_CONFIG ?? '';
/** Where fresh facts about models come from; without an address the ones that came with the gateway hold. */
export const MODEL_REGISTRY_URL = env.VANTREL_MODEL_REGISTRY_URL || env.LITELLM_MODEL_COST_MAP_URL || '';
/** Another model gateway program than the one that comes with the application. */
export const LITELLM_BIN = env.LITELLM_BIN ?? '';
/** A model gateway that already runs elsewhere, used in place of one of the backend's own. */
export const LITELLM_PROXY_URL = env.LITELLM_PROXY_URL ?? '';
export const LITELLM_PROXY_KEY = env.LITELLM_PROXY_KEY ?? '';
/** Shows in the backend's log what the model gateway prints. */
export const LITELLM_DEBUG = Boolean(env.LITELLM_DEBUG);

/** Lets the workbench into an OpenClaw gateway whose entry in the settings has no token. */
export const GATEWAY_TOKEN = env.GATEWAY_TOKEN ?? '';

/** A copy of the code-hosting service's releases, from which the chat platforms' official tools come faster. */
export const CLI_MIRROR_URL = env.VANTREL_CLI_MIRROR_URL ?? '';

/** How long the WeCom connector rests between two looks at its chats. */
export const WECOM_PAUSE_MS = Number(env.VANTREL_WECOM_PAUSE_MS || 5000);

/** The service behind WeChat's bots. */
export const WEIXIN_API_URL = env.VANTREL_WEIXIN_API_URL || 'https://ilinkai.weixin.qq.com';

/** Another folder for the command-line tool of the WeChat connector than the workbench's. */
export const WEIXIN_HOME = env.VNX_WEIXIN_HOME ?? '';

/** What other programs get of the environment: its keys are the backend's own. */
export function programEnvironment(): NodeJS.ProcessEnv {
  const { MORLITH_API_KEY: _own, LITELLM_PROXY_KEY: _gateway, ...others } = env;
  return oneSpelling(others);
}

/**
 * Windows takes `Path` and `PATH` for one variable, but in a copy of the environment they are two. Here the last one
 * counts, and is called `PATH`.
 */
export function oneSpelling(variables: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv {
  if (platform !== 'win32') return variables;
  return Object.fromEntries(Object.entries(variables).map(([name, value]) => [name.toUpperCase(), value]));
}

/** What the pages of mini apps load of ours; it is built, also for a backend that runs from its source. */
export const PUBLIC_DIR = join(APP_DIR, 'build', 'public');
/** The help that needs neither the network nor a backend. */
export const OFFLINE_HELP_FILE = resource('help-offline.html', join('desktop', 'help-offline.html'));
/** The weights of the embedding models. No build empties this folder. */
export const MODELS_DIR =
  env.VANTREL_MODELS_DIR || resource('runtime-models', join('server', 'runtime', 'models'));
/** What text recognition has learnt of each language. */
export const TESSDATA_DIR = resource('runtime-tessdata', join('server', 'runtime', 'tessdata'));

export const DATA_DIR = resolveDataDir(env.VANTREL_DATA_DIR || join(homedir(), '.vantrel'));
export const CONFIG_DIR = join(DATA_DIR, 'config');
export const DB_FILE = join(
  env.VANTREL_DESKTOP || env.VANTREL_DATA_DIR ? DATA_DIR : SERVER_DIR,
  'db',
  'morlith.db',
);
export const DOCS_DIR = join(DATA_DIR, 'docs');
/** A guide that the user's company has put there; the help menus open it. */
export const GUIDE_FILE = join(DOCS_DIR, 'guide', 'README.md');
/** What starts the backend writes it. */
export const LOG_FILE = join(DATA_DIR, 'server.log');
/** A skill is a Markdown file in this folder, or a folder with a `SKILL.md` and what belongs to it. */
export const SKILLS_DIR = join(DATA_DIR, 'skills');
export const LIBRARIES_DIR = join(DATA_DIR, 'libraries');
export const UPLOADS_DIR = join(DATA_DIR, 'uploads');

/** What the packaged application has among its resources, and the project at a place of its own. */
function resource(packaged: string, own: string): string {
  const path = resourcesPath && join(resourcesPath, packaged);
  return path && existsSync(path) ? path : join(APP_DIR, own);
}

function resolveDataDir(path: string): string {
  return resolve(path.startsWith('~/') ? join(homedir(), path.slice(2)) : path);
}
