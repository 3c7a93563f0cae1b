// The least that a backend of this kind does before it can answer: Express listens and a database is open.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import express from 'express';

const dataDir = process.env.VANTREL_DATA_DIR;
const db = new Database(join(dataDir, 'bare.db'));
db.pragma('journal_mode = WAL');
db.exec('CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY)');
const app = express();
app.use(express.json());
const server = app.listen(0, '127.0.0.1', () => {
  writeFileSync(join(dataDir, '.server-port'), String(server.address().port));
});
