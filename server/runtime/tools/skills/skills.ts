/*
 * Lets a model read, write, delete and list skills, which are either flat .md files or folders
 * with a main file. Reading goes through resolveSkillFile, which accepts loose spellings and both
 * kinds. Writing and deleting first pass flatName, which refuses folder-style skills, and then
 * flatFiles, which gives the two places a flat skill may be. Nothing is cached: each call looks at
 * the disk again, so changes made by other tools show at once.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { SKILLS_DIR } from '../../../config.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import {
  answer,
  isUsualWhenReplacing,
  parameters,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
} from '../definition.ts';

/** Where the scripts and templates are of which a skill speaks. */
const FOLDER_NOTE = `Skills and what belongs to them are in ${SKILLS_DIR}.`;

export const skillTools: ToolFamily = () => ({
  read_skill: {
    gate: 'listed',
    description: `Read a project skill file by name (e.g. 'git-workflow.md', or a folder-style skill like 'my-skill' / 'my-skill/SKILL.md'). ${FOLDER_NOTE}`,
    parameters: parameters({ skill_name: TEXT }),
    execute: ({ skill_name }) =>
      answer('Error reading skill', () => {
        const file = resolveSkillFile(textOf(skill_name));
        if (file) return readFileSync(file, 'utf8');
        // The refusal carries the listing, so the model can pick an existing name on its next
        // call.
        const available = listSkillFiles().join(', ') || '(none)';
        throw new ToolRefusal(`Skill '${textOf(skill_name)}' not found. Available: ${available}`);
      }),
  },

  write_skill: {
    ignores: isUsualWhenReplacing,
    gate: 'listed',
    description:
      'Create or overwrite a flat project skill .md file. Folder-style skills are not supported here; use normal file tools on their actual SKILL.md path.',
    parameters: parameters({ skill_name: TEXT, content: TEXT }),
    execute: ({ skill_name, content }) =>
      answer('Error writing skill', () => {
        // Comes before the folder is made, so a refused name leaves nothing behind on disk.
        const name = flatName(textOf(skill_name));
        const text = textOf(content);
        mkdirSync(SKILLS_DIR, { recursive: true });
        const [file, old] = flatFiles(name);
        replaceFile(file, text);
        // Removed only after the new text is in place, so a failed write keeps the old skill. Left
        // there, it would still compete by age with the new file when read.
        if (isFile(old)) rmSync(old);
        return `Skill '${name}' saved (${text.length} chars)`;
      }),
  },

  delete_skill: {
    gate: 'listed',
    description:
      'Delete a flat project skill .md file. Folder-style skills are not supported here; use normal file tools for their actual paths.',
    parameters: parameters({ skill_name: TEXT }),
    execute: ({ skill_name }) =>
      answer('Error deleting skill', () => {
        const name = flatName(textOf(skill_name));
        // Both spellings go; if one stayed, the skill would still be found under the same name.
        const files = flatFiles(name).filter(isFile);
        if (files.length === 0) throw new ToolRefusal(`Skill '${name}' not found`);
        for (const file of files) rmSync(file);
        return `Skill '${name}' deleted`;
      }),
  },

  list_skills: {
    gate: 'listed',
    description: 'List all available project skill files.',
    parameters: parameters({}),
    execute: () => listSkillFiles().join(', ') || 'No skills found in the project skills directory.',
  },
});

/**
 * Gives flat files by file name and folders as folder/main file, spelled as on disk. A folder
 * without a main file and a link to nothing are skipped, and a skills directory that can't be read
 * counts as empty.
 */
function listSkillFiles(): string[] {
  try {
    const names = readdirSync(SKILLS_DIR);
    return names.flatMap(name => {
      const path = join(SKILLS_DIR, name);
      if (isFile(path)) return name.endsWith('.md') || isOldSkill(name, names) ? name : [];
      const main = mainFile(path);
      return main ? `${name}/${main}` : [];
    });
  } catch {
    return [];
  }
}

/** Earlier releases have saved skills under the very name that was given. */
const isOldSkill = (name: string, all: string[]): boolean =>
  !name.includes('.') && !all.includes(`${name}.md`);

/** The file behind a name as `list_skills` gives it, or as a model has given it to another of these tools. */
function resolveSkillFile(given: string): string | null {
  const name = given
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');
  // Resolving first folds any '..' away, so the prefix check sees the real target path. The
  // separator in that check keeps out a sibling such as 'skills-old', and also the skills folder
  // itself, to which an empty name leads. Links inside the folder are followed.
  const path = resolve(SKILLS_DIR, name);
  if (!path.startsWith(SKILLS_DIR + sep)) return null;
  // An exact path within a folder wins. Names without a slash go on, because their two spellings
  // must be compared by age.
  if (name.includes('/') && isFile(path)) return path;
  const isMain = /\/skill\.md$/i.test(name);
  // Left out for a main file: reduced to its last part, 'b/SKILL.md' would mean a flat SKILL.md in
  // the skills folder.
  const [flat] = isMain ? [] : flatFiles(name).filter(isFile).sort(byAge);
  if (flat) return flat;
  // 'b/SKILL.md' on a disk that holds b/skill.md leads to folder b, and so do 'b' and 'b.md'.
  const folder = isMain ? dirname(path) : path.replace(/\.md$/, '');
  const main = mainFile(folder);
  return main ? join(folder, main) : null;
}

function mainFile(folder: string): string | undefined {
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return undefined;
  return readdirSync(folder).find(name => name.toLowerCase() === 'skill.md');
}

/** The name under which `list_skills` finds a flat skill. Those with a folder of their own are for the file tools. */
function flatName(given: string): string {
  const name = given.trim();
  if (!name) throw new ToolRefusal('skill_name cannot be empty');
  const file = resolveSkillFile(name);
  // An existing file decides by where it lies; for a new name only the ending can tell. So
  // 'new/SKILL.md' is refused, while 'folder/a.md' passes and becomes a flat a.md.
  const isInFolder = file ? dirname(file) !== SKILLS_DIR : /[/\\]skill\.md$/i.test(name);
  if (isInFolder) {
    const path = file ?? join(SKILLS_DIR, name);
    throw new ToolRefusal(`'${name}' is a folder-style skill. Use the normal file tools on ${path}`);
  }
  return name.endsWith('.md') ? name : `${name}.md`;
}

/**
 * Where a flat skill is, and where an earlier release may have left it. Folders in the name are dropped: these tools write
 * flat skills only.
 */
function flatFiles(name: string): [string, string] {
  // 'folder/a.md' gives the stem 'a', and so a.md to write to and plain a as the older place.
  const stem = basename(name.replaceAll('\\', '/'), '.md');
  return [join(SKILLS_DIR, `${stem}.md`), join(SKILLS_DIR, stem)];
}

const isFile = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
/**
 * Newest first. It needs files that exist, since statSync throws here otherwise; callers filter
 * with isFile before sorting.
 */
const byAge = (a: string, b: string): number => statSync(b).mtimeMs - statSync(a).mtimeMs;
