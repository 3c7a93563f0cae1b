import { createHash } from 'node:crypto';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { replaceFile } from '../../storage/jsonFile.ts';

/** Built-in agents whose installed copies are kept up to date, with the version that came before. */
const UPGRADES: Record<string, string> = {
  'agent-101-gongzuo.md': 'legacy/agent-101-gongzuo-v1.0.md',
};

const USER_HEADING = '## §3 USER 雇主索引';
const IDENTITY_HEADING = '## §4 IDENTITY 谈吐人设';
const EXPERIENCE_HEADING = '# Experience';

export type UpgradeOutcome = 'unmanaged' | 'missing' | 'current' | 'customized' | 'upgraded';

/**
 * Brings an installed built-in agent up to the shipped version. The chapters of the system are replaced only
 * where nobody has changed them; the settings, the user's chapter and the experience always stay.
 */
export function upgradeDefaultAgent(sourcePath: string, destinationPath: string): UpgradeOutcome {
  const previousVersion = UPGRADES[basename(sourcePath)];
  if (!previousVersion) return 'unmanaged';
  if (!existsSync(destinationPath)) return 'missing';
  try {
    const current = readSections(destinationPath);
    const next = readSections(sourcePath);
    if (officialFingerprint(current) === officialFingerprint(next)) return 'current';
    const previous = readSections(join(dirname(sourcePath), previousVersion));
    if (officialFingerprint(current) !== officialFingerprint(previous)) return 'customized';

    const { frontMatter, user, experience } = current;
    const merged = frontMatter + next.prefix + user + next.middle + experience;
    replaceFile(destinationPath, merged, { mode: statSync(destinationPath).mode & 0o777 });
    return 'upgraded';
  } catch {
    // What can't be read for certain is the user's own work.
    return 'customized';
  }
}

interface Sections {
  frontMatter: string;
  /** The system's chapters before the user's … */
  prefix: string;
  user: string;
  /** … and after it. */
  middle: string;
  experience: string;
}

function readSections(path: string): Sections {
  const text = readFileSync(path, 'utf8').replaceAll('\r\n', '\n');
  const frontMatter = /^\uFEFF?---\n(?:.*\n)*?---\n/.exec(text)?.[0];
  if (!frontMatter) throw new Error('INVALID_AGENT_FRONTMATTER');
  const body = text.slice(frontMatter.length);
  const [user, identity, experience] = [USER_HEADING, IDENTITY_HEADING, EXPERIENCE_HEADING].map(heading =>
    body.search(new RegExp(`^${heading}\\s*$`, 'm')),
  ) as [number, number, number];
  if (user < 0 || identity < user || experience < identity) throw new Error('INVALID_AGENT_SECTIONS');
  return {
    frontMatter,
    prefix: body.slice(0, user),
    user: body.slice(user, identity),
    middle: body.slice(identity, experience),
    experience: body.slice(experience),
  };
}

function officialFingerprint({ prefix, middle }: Sections): string {
  return createHash('sha256').update(`${prefix}\0${middle}`).digest('hex');
}
