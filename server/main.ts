// What is started as the backend. An older Node can't even read the rest, so nothing else is imported here.
if (Number.parseInt(process.versions.node, 10) < 24) {
  console.error(`Vantrel needs Node 24 or newer, and this is Node ${process.versions.node}.`);
  process.exit(1);
}

try {
  const { shutdown, start } = await import('./index.ts');
  await start().catch(async error => {
    await report(error);
    await shutdown('startupFailure', 1);
  });
} catch (error) {
  await report(error);
  process.exit(1);
}

async function report(error: unknown): Promise<void> {
  const { explainStartFailure } = await import('./lifecycle/startFailure.ts');
  console.error('[Startup] failed:', explainStartFailure(error) ?? error);
}
