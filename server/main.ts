// What is started as the backend. An older Node can't even read the rest, so nothing else is imported here.
if (Number.parseInt(process.versions.node, 10) < 24) {
  console.error(`Vantrel needs Node 24 or newer, and this is Node ${process.versions.node}.`);
  process.exit(1);
}

const { shutdown, start } = await import('./index.ts');
start()
  .catch(error => {
    console.error('[Startup] failed:', error);
    return shutdown('startupFailure', 1);
  })
  .catch(() => process.exit(1));
