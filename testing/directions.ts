import { globSync, readFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';

/** The floors of the backend, from the top: an import goes down, or stays on its floor. */
const FLOORS = [
  ['main.ts', 'index.ts', 'app.ts'],
  ['routes', 'middleware'],
  ['services'],
  ['runtime'],
  ['models', 'storage', 'lifecycle'],
  ['events', 'i18n', 'shared', 'data', 'public', 'config.ts', 'validation.ts'],
];

/** An area with an `index.ts` offers there what others may use. */
const AREA = /^(?:server\/(?:services|runtime|storage)|client)\/[^/]+\//;

interface Import {
  from: string;
  to: string;
  /** Types are gone when the program runs: they load nothing, and close no circle. */
  isType: boolean;
  /** `import()` loads when it is called. */
  isLate: boolean;
}

/** Every import that goes against the directions of ARCHITECTURE.md, with what to do about it. */
export function findWrongDirections(root: string): string[] {
  const files = globSync('{client,desktop,gateway,server}/**/*.{ts,vue}', {
    cwd: root,
    exclude: ['client/dist'],
  })
    .map(file => file.replaceAll(sep, '/'))
    .filter(file => !file.endsWith('.test.ts'));
  const all = new Set(files);
  const imports = files.flatMap(file => readImports(file, readFileSync(join(root, file), 'utf8')));
  const wrong = imports.flatMap(found => {
    const advice = judge(found, all);
    return advice ? [`${found.from} imports ${found.to}: ${advice}`] : [];
  });
  const circles = findCircles(imports).map(
    circle => `${circle.join(' → ')} → … is a circle: give what they share a file of its own, or hand it in.`,
  );
  return [...wrong, ...circles];
}

function readImports(from: string, text: string): Import[] {
  const found: Import[] = [];
  const add = (path: string, isType: boolean, isLate: boolean) => {
    const to = path.startsWith('.') ? join(dirname(from), path).replaceAll(sep, '/') : path;
    found.push({ from, to, isType, isLate });
  };
  for (const [, type, path = ''] of text.matchAll(
    /^(?:import|export) (type )?(?:[\w*{][^;'()]* from )?'([^']+)'/gm,
  )) {
    add(path, Boolean(type), false);
  }
  for (const [, path = ''] of text.matchAll(/\bimport\('([^']+)'\)/g)) add(path, false, true);
  return found;
}

/** What to do about an import; null when there is nothing wrong with it. */
function judge({ from, to, isType }: Import, all: Set<string>): string | null {
  if (from.startsWith('server/shared/rules/') && !to.startsWith('server/shared/rules/')) {
    if (isType && to.startsWith('server/shared/records/')) return null;
    return 'rules work in the page too and import only types of shared/records; hand in what they need.';
  }
  if (from.startsWith('client/') || from.startsWith('server/public/')) {
    if (to.startsWith('server/') && !/^server\/(public|shared\/(records|rules))\//.test(to)) {
      return 'of the backend the page knows shared/records and shared/rules alone; move it there, or ask over HTTP.';
    }
    const [screen, other] = [from, to].map(file => file.split('/')[1]);
    if (
      from.startsWith('client/') &&
      to.startsWith('client/') &&
      screen !== other &&
      screen !== 'app' &&
      other !== 'shared'
    ) {
      return 'screens know client/shared alone, and only the frame knows them; move what both need there.';
    }
  }
  if (from.startsWith('server/') && to.startsWith('server/') && floorOf(to) < floorOf(from)) {
    return 'it lies on a floor above; move what both need down, or let the caller hand it in.';
  }
  // What runs in a process of its own loads no more than it needs.
  if (/^gateway\/|\/program(\/|\.ts$)/.test(from)) return null;
  if (from.startsWith('server/') && to.startsWith('desktop/')) {
    return 'the backend also runs without the desktop shell; speak to it through lifecycle/parentPort.ts.';
  }
  if (to.startsWith('gateway/')) return 'the gateway is a program of its own; speak to it over HTTP.';
  const area = AREA.exec(to)?.[0];
  const door = `${area}index.ts`;
  if (area && !isType && to !== door && all.has(door) && !from.startsWith(area)) {
    return `use what ${door} offers, or let it offer more.`;
  }
  return null;
}

function floorOf(file: string): number {
  const room = file.split('/')[1]!;
  const floor = FLOORS.findIndex(rooms => rooms.includes(room));
  if (floor < 0)
    throw new Error(`server/${room} has no floor yet: add it to FLOORS in testing/directions.ts.`);
  return floor;
}

/** Files that need each other to load: what one of them gives may not be there yet when the other runs. */
function findCircles(imports: Import[]): string[][] {
  const needed = Map.groupBy(
    imports.filter(({ isType, isLate }) => !isType && !isLate),
    ({ from }) => from,
  );
  const circles: string[][] = [];
  const done = new Set<string>();
  const way: string[] = [];
  const follow = (file: string) => {
    if (way.includes(file)) circles.push(way.slice(way.indexOf(file)));
    if (way.includes(file) || done.has(file)) return;
    way.push(file);
    for (const { to } of needed.get(file) ?? []) follow(to);
    way.pop();
    done.add(file);
  };
  for (const file of needed.keys()) follow(file);
  return circles;
}

// Run by itself, it tells what it has found.
if (import.meta.main) {
  const wrong = findWrongDirections(join(import.meta.dirname, '..'));
  for (const fault of wrong) console.error(fault);
  process.exitCode = wrong.length > 0 ? 1 : 0;
}
