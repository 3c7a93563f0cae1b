// Loaded before the other scripts, which an older Node can't even read.
const hasOwnNode = process.platform === 'linux' && process.arch === 'x64';
const needed = hasOwnNode ? 16 : 24;

if (Number.parseInt(process.versions.node, 10) < needed) {
  console.error(`Vantrel needs Node ${needed} or newer, and this is Node ${process.versions.node}.`);
  process.exit(1);
}
