/*
 * Runs the skill tools against real files and checks which file a given spelling of a name
 * reaches. The first test keeps adding flat files, folders and links to one skills folder, so its
 * later steps rely on what the earlier ones left there. The second puts a name with and without
 * its ending side by side and follows both through reading, writing and deleting.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { unixTest } from '../../../../testing/unixTest.ts';
import { DATA_DIR } from '../../../config.ts';

const SKILLS = join(DATA_DIR, 'skills');

unixTest('skills are flat files or folders, and never lie outside their folder', async () => {
  const { call } = agentTools();
  expect(await call('list_skills')).toBe('No skills found in the project skills directory.');
  expect(await call('read_skill', { skill_name: 'x' })).toBe("Error: Skill 'x' not found. Available: (none)");

  expect(await call('write_skill', { skill_name: 'folder/a.md', content: 'flat' })).toBe(
    "Skill 'folder/a.md' saved (4 chars)",
  );
  for (const folder of ['b', 'c']) mkdirSync(join(SKILLS, folder));
  // The lower-case name shows that a folder's main file is found in whatever case it is written.
  // Folder c stays empty and so is no skill.
  writeFileSync(join(SKILLS, 'b/skill.md'), 'in a folder');
  // Neither ends in .md nor is free of dots, so the listing leaves it out.
  writeFileSync(join(SKILLS, 'notes.txt'), '');
  writeFileSync(join(DATA_DIR, 'secret.md'), 'secret');
  expect(await call('list_skills')).toBe('a.md, b/skill.md');
  // One that is kept elsewhere, as in a repository, and one whose repository is gone.
  mkdirSync(join(DATA_DIR, 'elsewhere'));
  writeFileSync(join(DATA_DIR, 'elsewhere/SKILL.md'), 'linked');
  symlinkSync(join(DATA_DIR, 'elsewhere'), join(SKILLS, 'linked'));
  symlinkSync(join(DATA_DIR, 'gone'), join(SKILLS, 'lost'));
  expect(await call('list_skills')).toBe('a.md, b/skill.md, linked/SKILL.md');

  // Outer blanks and slashes are dropped and backslashes turned before the lookup. With no flat
  // b.md there, that name falls through to folder b. The empty name resolves to the skills folder
  // itself and ../secret.md to its parent, so both count as not found.
  for (const [skill_name, content] of [
    ['a.md', 'flat'],
    [' b/ ', 'in a folder'],
    ['b\\', 'in a folder'],
    ['b/skill.md', 'in a folder'],
    ['linked', 'linked'],
    ['a', 'flat'],
    ['folder/a.md', 'flat'],
    ['b.md', 'in a folder'],
    ['b/SKILL.md', 'in a folder'],
    ['x', /not found\. Available: a\.md, b\/skill\.md, linked\/SKILL\.md$/],
    ['c', /not found/],
    ['', /not found/],
    ['../secret.md', /not found/],
  ] as const) {
    expect(await call('read_skill', { skill_name }), skill_name).toMatch(content);
  }

  expect(await call('write_skill', { content: 'x' })).toBe('Error: skill_name cannot be empty');
  // The last one does not exist: its ending alone marks it as folder-style, so no flat file is
  // made from it.
  for (const skill_name of ['b', 'b/SKILL.md', 'new/SKILL.md']) {
    const refusal = `Error: '${skill_name}' is a folder-style skill. Use the normal file tools on`;
    expect(await call('delete_skill', { skill_name })).toContain(refusal);
    expect(await call('write_skill', { skill_name, content: 'x' })).toContain(refusal);
  }
  expect(readFileSync(join(SKILLS, 'b/skill.md'), 'utf8')).toBe('in a folder');
  expect(await call('write_skill', { skill_name: 'letters', content: 'x' })).toBe(
    "Skill 'letters.md' saved (1 chars)",
  );
  expect(await call('list_skills')).toBe('a.md, b/skill.md, letters.md, linked/SKILL.md');
  expect(await call('delete_skill', { skill_name: 'letters' })).toBe("Skill 'letters.md' deleted");
  // Only the last part of the name is used, so this looks for secret.md inside the skills folder
  // and finds none.
  expect(await call('delete_skill', { skill_name: '../secret.md' })).toMatch(/^Error: Skill/);
  expect(await call('delete_skill', { skill_name: 'a.md' })).toBe("Skill 'a.md' deleted");
  expect(existsSync(join(SKILLS, 'a.md'))).toBe(false);
  expect(readFileSync(join(DATA_DIR, 'secret.md'), 'utf8')).toBe('secret');
});

test('a skill is the same with and without its ending, also one of an earlier release', async () => {
  const { call } = agentTools();
  mkdirSync(SKILLS, { recursive: true });
  writeFileSync(join(SKILLS, 'letters.md'), 'older');
  // Dated to 1970 so that the file without an ending is clearly newer; at equal times the .md file
  // would be read.
  utimesSync(join(SKILLS, 'letters.md'), 0, 0);
  writeFileSync(join(SKILLS, 'letters'), 'old');
  writeFileSync(join(SKILLS, 'offers'), 'old');
  expect(await call('list_skills')).toMatch(/letters\.md, .*offers$/);
  for (const name of ['letters', 'offers']) {
    const read = (skill_name: string) => call('read_skill', { skill_name });
    expect([await read(name), await read(`${name}.md`)]).toEqual(['old', 'old']);
    await call('write_skill', { skill_name: name, content: 'new' });
    expect([await read(name), await read(`${name}.md`)]).toEqual(['new', 'new']);
    await call('delete_skill', { skill_name: `${name}.md` });
    expect(await read(name)).toContain('not found');
  }
});
