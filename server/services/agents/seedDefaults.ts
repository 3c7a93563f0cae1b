import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SERVER_DIR, SKILLS_DIR, SYSTEM_LOCALE } from '../../config.ts';
import { currentLocale } from '../../i18n/index.ts';
import { logStartup } from '../../lifecycle/systemState.ts';
import { renameSync } from '../../shared/rename.ts';
import { replaceFile } from '../../storage/jsonFile.ts';
import { AGENTS_DIR, BUILT_IN_AGENTS_DIR, DELETED_BUILT_INS_FILE } from '../../storage/personas/index.ts';
import { ENGLISH_DEFAULTS } from './englishDefaults.ts';
import { upgradeDefaultAgent } from './upgrade.ts';

const BUILT_IN_SKILLS = join(SERVER_DIR, 'default-skills');

/** Gives the data directory the built-in agents and skills that it lacks, and never touches the user's. */
export function seedDefaults(): void {
  try {
    seedAgents();
    seedSkills(SKILLS_DIR);
  } catch (error) {
    logStartup('warn', `默认 Agent 初始化失败: ${(error as Error).message}`);
  }
}

function seedAgents(): void {
  mkdirSync(AGENTS_DIR, { recursive: true });
  const deleted = readTombstones();
  for (const file of readdirSync(BUILT_IN_AGENTS_DIR)) {
    if (!file.endsWith('.md') || deleted.has(file)) continue;
    const source = join(BUILT_IN_AGENTS_DIR, file);
    const target = join(AGENTS_DIR, file);
    if (existsSync(target)) {
      const outcome = upgradeDefaultAgent(source, target);
      if (outcome === 'upgraded') console.log(`默认 Agent 已升级（保留用户区）: ${file}`);
      if (outcome === 'customized') console.log(`默认 Agent 保留自定义版本: ${file}`);
      continue;
    }
    replaceFile(target, inOwnLanguage(file, readFileSync(source, 'utf8')));
    console.log(`默认 Agent 已初始化: ${file}`);
  }
}

/** Name, role and goal belong to the user, who reads them; from then on nobody changes them any more. */
function inOwnLanguage(file: string, persona: string): string {
  const fields = speaksEnglish() ? Object.entries(ENGLISH_DEFAULTS[file] ?? {}) : [];
  return fields.reduce(
    (text, [name, value]) => text.replace(new RegExp(`^${name}: .*$`, 'm'), `${name}: ${value}`),
    persona,
  );
}

/** A system that names no language, as `C` does, may belong to anybody. */
const speaksEnglish = () => currentLocale() === 'en-US' && !/^(c|posix)?(\.|$)/i.test(SYSTEM_LOCALE);

/** Built-in agents that the user has deleted stay away. */
function readTombstones(): Set<string> {
  try {
    return new Set(readFileSync(DELETED_BUILT_INS_FILE, 'utf8').split('\n').filter(Boolean));
  } catch {
    return new Set();
  }
}

function seedSkills(skillsDir: string): void {
  mkdirSync(skillsDir, { recursive: true });
  for (const entry of readdirSync(BUILT_IN_SKILLS, { withFileTypes: true })) {
    const target = join(skillsDir, entry.name);
    if (!entry.isDirectory() || existsSync(target)) continue;
    // A copy that is cut short must not pass for the whole skill at the next start.
    const unfinished = join(skillsDir, `.${entry.name}.unfinished`);
    rmSync(unfinished, { recursive: true, force: true });
    copyTree(join(BUILT_IN_SKILLS, entry.name), unfinished);
    renameSync(unfinished, target);
    console.log(`默认技能已初始化: ${entry.name}`);
  }
}

/** A packaged application's archive can list folders and read files, but can't copy whole trees. */
function copyTree(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const source = join(from, entry.name);
    const target = join(to, entry.name);
    if (entry.isDirectory()) copyTree(source, target);
    else writeFileSync(target, readFileSync(source));
  }
}
