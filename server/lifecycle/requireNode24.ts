// The database library ends an older Node with a crash: say in words what is missing, before it is opened.
if (Number.parseInt(process.versions.node, 10) < 24) {
  console.error(`Vantrel needs Node 24 or newer, and this is Node ${process.versions.node}.`);
  process.exit(1);
}
