import type { Database } from 'better-sqlite3';

/** Older releases stored agent ids with the prefix of their adapter. */
export function storeBareAgentIds(db: Database): void {
  for (const [table, ...columns] of [
    ['jobs', 'agent'],
    ['job_steps', 'agent'],
    ['tasks', 'agent'],
    ['message_log', 'from_agent', 'to_agent'],
  ]) {
    // An index finds these: the chat history may be long, and nearly always there is nothing to do.
    const prefixed = columns.flatMap(column =>
      ['crewai', 'CrewAI'].map(adapter => `${column} GLOB '${adapter}:*'`),
    );
    if (!db.prepare(`SELECT 1 FROM ${table} WHERE ${prefixed.join(' OR ')} LIMIT 1`).get()) continue;
    for (const column of columns) {
      const { changes } = db
        .prepare(`UPDATE ${table} SET ${column} = substr(${column}, 8) WHERE ${column} LIKE 'crewai:%'`)
        .run();
      if (changes > 0) console.log(`[DB] M1 迁移: ${table}.${column} 剥离 crewai: 前缀 ${changes} 行`);
    }
  }
}
