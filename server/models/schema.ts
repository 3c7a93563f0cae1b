/*
 * Creates the tables and indexes of a SQLite database and brings older databases to the same shape
 * in place. applySchema sends its statements through two local helpers: one runs SQL as it stands,
 * the other tries columns one at a time through addColumn, which ignores the two errors that are
 * expected. The order counts: an index on a later column comes after that column, and the two
 * repairs of stored data, for agent ids and for the business of a table, come after the tables and
 * columns they read. Any other error is thrown to the caller, and no transaction is opened here,
 * so steps already run stay unless the caller rolls them back.
 */
import type { Database } from 'better-sqlite3';

/**
 * The schema of the main database, in the order in which it is brought up to date. There is no version
 * number: every start runs every step, so each one must be harmless to repeat. A table's creation lists all
 * its columns; `add` gives the later ones to databases of older releases.
 */
export function applySchema(db: Database): void {
  // IF NOT EXISTS leaves an existing table as it is, whatever the text says, so a new column in a
  // creation below reaches older databases only through `add`. Errors aren't caught here: a
  // failing statement ends applySchema.
  const create = (sql: string) => db.exec(sql);
  // Each column gets its own ALTER TABLE, so one that is there already doesn't keep the next from
  // being added. The definitions are pasted into the SQL and must be literals. SQLite wants a
  // default other than null for a NOT NULL column added this way, and takes no PRIMARY KEY or
  // UNIQUE one.
  const add = (table: string, ...columns: string[]) => {
    for (const column of columns) addColumn(db, `ALTER TABLE ${table} ADD COLUMN ${column}`);
  };

  // ---- Jobs and their workflows

  create(`CREATE TABLE IF NOT EXISTS jobs (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    description TEXT,
    type TEXT DEFAULT 'one-time',
    status TEXT DEFAULT 'idle',
    plandeck_id TEXT,
    agent TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    schedule_type TEXT DEFAULT 'daily',
    schedule_days TEXT DEFAULT '[1,2,3,4,5]',
    schedule_times TEXT DEFAULT '["09:00"]',
    workflow_definition TEXT,
    crew_id TEXT,
    app_meta TEXT
  )`);
  // In a new database the creation above has made these columns, so each ALTER fails as a
  // duplicate, which addColumn takes as done. `agent` must exist before storeBareAgentIds reads it
  // further down.
  add(
    'jobs',
    'agent TEXT',
    `schedule_type TEXT DEFAULT 'daily'`,
    `schedule_days TEXT DEFAULT '[1,2,3,4,5]'`,
    `schedule_times TEXT DEFAULT '["09:00"]'`,
  );

  // No foreign key ties a step to its job: SQLite neither checks job_id nor removes the steps
  // along with the job. No constraint keeps two steps of a job from sharing a step_order either.
  create(`CREATE TABLE IF NOT EXISTS job_steps (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    step_order INTEGER NOT NULL,
    step_type TEXT NOT NULL DEFAULT 'task',
    title TEXT NOT NULL,
    description TEXT,
    agent TEXT,
    plandeck_id TEXT,
    status TEXT DEFAULT 'pending',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    output TEXT,
    history TEXT DEFAULT '[]',
    transitions TEXT,
    node_id TEXT
  )`);
  // Steps stored before these columns existed get '[]' as history but null in the other three, so
  // readers must expect null there.
  add('job_steps', 'output TEXT', `history TEXT DEFAULT '[]'`, 'transitions TEXT', 'node_id TEXT');
  add('jobs', 'workflow_definition TEXT', 'crew_id TEXT', 'app_meta TEXT');
  // This table is created further down. In a new database the ALTER finds no table, which
  // addColumn ignores, and the creation then includes input_summary; in an older one the table is
  // there and gets the column now.
  add('job_executions', 'input_summary TEXT');

  // ---- Messages: the chat history, crew talk, notices and workflow messages

  create(`CREATE TABLE IF NOT EXISTS message_log (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    job_id TEXT,
    task_id TEXT,
    from_agent TEXT,
    to_agent TEXT,
    content TEXT,
    crew_id TEXT,
    timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
    steps_json TEXT,
    thinking TEXT,
    segments_json TEXT,
    duration_ms INTEGER
  )`);
  // Messages stored before these columns existed have null in all five: an old row has no
  // duration_ms rather than a duration of 0.
  add(
    'message_log',
    'crew_id TEXT',
    'steps_json TEXT',
    'thinking TEXT',
    'segments_json TEXT',
    'duration_ms INTEGER',
  );

  // ---- The remembered conversation of each agent

  create(`CREATE TABLE IF NOT EXISTS runtime_context_events (
    event_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    event_type TEXT NOT NULL,
    role TEXT NOT NULL,
    content TEXT,
    raw_content TEXT,
    payload_json TEXT NOT NULL,
    fidelity TEXT NOT NULL DEFAULT 'raw',
    timestamp TEXT NOT NULL,
    UNIQUE (agent_id, seq)
  )`);
  create(`CREATE INDEX IF NOT EXISTS idx_runtime_context_events_agent_seq
    ON runtime_context_events (agent_id, seq)`);
  // Serves reads of one agent's events by time. The timestamps are TEXT and compare as text, so
  // they sort by time only if they are all written in one sortable format.
  create(`CREATE INDEX IF NOT EXISTS idx_runtime_context_events_agent_time
    ON runtime_context_events (agent_id, timestamp)`);

  // The unique triple refuses the same range twice for one agent, but not overlapping ranges: 1 to
  // 10 and 5 to 12 can both be stored. Keeping ranges apart is up to the writer.
  create(`CREATE TABLE IF NOT EXISTS runtime_context_segments (
    segment_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    start_seq INTEGER NOT NULL,
    end_seq INTEGER NOT NULL,
    start_event_id TEXT NOT NULL,
    end_event_id TEXT NOT NULL,
    summary TEXT,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (agent_id, start_seq, end_seq)
  )`);
  create(`CREATE INDEX IF NOT EXISTS idx_runtime_context_segments_agent_range
    ON runtime_context_segments (agent_id, start_seq, end_seq)`);
  // With segment_id as its last column, the index alone can answer which segment of an agent ends
  // at or before a given seq, without reading the table.
  create(`CREATE INDEX IF NOT EXISTS idx_runtime_context_segments_agent_end
    ON runtime_context_segments (agent_id, end_seq, segment_id)`);

  // The key allows one row per agent. An insert has to supply updated_at, which has no default.
  // The two lists start as '[]', so they parse as empty arrays without a null check.
  create(`CREATE TABLE IF NOT EXISTS runtime_context_state (
    agent_id TEXT PRIMARY KEY,
    next_seq INTEGER NOT NULL DEFAULT 1,
    phase TEXT NOT NULL DEFAULT 'RUNNING',
    active_segment_id TEXT,
    pending_segment_id TEXT,
    recovery_json TEXT,
    tasks_json TEXT NOT NULL DEFAULT '[]',
    durable_json TEXT NOT NULL DEFAULT '[]',
    legacy_backfilled INTEGER NOT NULL DEFAULT 0,
    legacy_archive_initialized INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL
  )`);
  // The default makes this NOT NULL column possible on a table with rows: agents already stored
  // get 0.
  add('runtime_context_state', 'legacy_archive_initialized INTEGER NOT NULL DEFAULT 0');

  // ---- Tasks and the runs of a workflow

  create(`CREATE TABLE IF NOT EXISTS tasks (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    title TEXT NOT NULL,
    description TEXT,
    agent TEXT NOT NULL,
    status TEXT DEFAULT 'todo',
    step_index INTEGER,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);

  // Keyed by job, so there is room for one state per job and a later run has to overwrite it.
  // job_executions has its own id and can hold many runs of the same job.
  create(`CREATE TABLE IF NOT EXISTS workflow_state (
    job_id TEXT PRIMARY KEY,
    status TEXT DEFAULT 'idle',
    current_step INTEGER DEFAULT 0,
    started_at DATETIME,
    completed_at DATETIME,
    execution_id TEXT
  )`);
  add('workflow_state', 'execution_id TEXT');

  // An insert of just id and job_id gives a row that is 'running' and started now.
  // CURRENT_TIMESTAMP is UTC in SQLite and has whole seconds.
  create(`CREATE TABLE IF NOT EXISTS job_executions (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    status TEXT DEFAULT 'running',
    started_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    completed_at DATETIME,
    steps_data TEXT,
    input_summary TEXT,
    context_json TEXT,
    closeout_status TEXT,
    closeout_message TEXT,
    handoff_task_id TEXT,
    closed_at DATETIME
  )`);
  add(
    'job_executions',
    'context_json TEXT',
    'closeout_status TEXT',
    'closeout_message TEXT',
    'handoff_task_id TEXT',
    'closed_at DATETIME',
  );
  // Has to follow the `add` above: in an older database handoff_task_id doesn't exist before it,
  // and an index on a missing column fails and ends applySchema.
  create(`CREATE INDEX IF NOT EXISTS idx_job_executions_handoff_task ON job_executions (handoff_task_id)`);

  // ---- Asset libraries

  create(`CREATE TABLE IF NOT EXISTS libraries (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    path TEXT NOT NULL,
    schema_json TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  // The default fills updated_at at insertion only. SQLite doesn't touch it on UPDATE, so whoever
  // changes an entry has to set it; the same goes for the other tables with such a column.
  create(`CREATE TABLE IF NOT EXISTS library_entries (
    id TEXT PRIMARY KEY,
    library_id TEXT NOT NULL,
    source_path TEXT,
    extracted_path TEXT,
    content_summary TEXT,
    metadata_json TEXT,
    batch_id TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  // The pair as key gives an entry one position per library. x and y may be null, so a row doesn't
  // prove that there is a position.
  create(`CREATE TABLE IF NOT EXISTS library_graph_nodes (
    library_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    x REAL,
    y REAL,
    PRIMARY KEY (library_id, entry_id)
  )`);

  // Comes after jobs, job_steps, tasks and message_log are complete, because it queries all four
  // without catching a missing table or column.
  storeBareAgentIds(db);

  // ---- Triggers that wake agents

  create(`CREATE TABLE IF NOT EXISTS hooks (
    id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    description TEXT NOT NULL,
    type TEXT NOT NULL,
    config_json TEXT NOT NULL,
    instruction TEXT NOT NULL,
    enabled INTEGER DEFAULT 1,
    fire_count INTEGER DEFAULT 0,
    last_fired_at DATETIME,
    consecutive_failures INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    origin TEXT DEFAULT 'manual',
    delivery_mode TEXT NOT NULL DEFAULT 'intra'
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_hooks_agent ON hooks (agent_id)');
  create('CREATE INDEX IF NOT EXISTS idx_hooks_enabled_type ON hooks (enabled, type)');
  // Triggers stored before these columns existed become 'manual' and 'intra'. The two indexes
  // above can come first, since they use none of the columns added here.
  add('hooks', `origin TEXT DEFAULT 'manual'`, `delivery_mode TEXT NOT NULL DEFAULT 'intra'`);

  create(`CREATE TABLE IF NOT EXISTS hook_fires (
    id TEXT PRIMARY KEY,
    hook_id TEXT NOT NULL,
    fired_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    status TEXT DEFAULT 'sent',
    note TEXT,
    task_id TEXT,
    node_id TEXT,
    event_json TEXT,
    knowledge_json TEXT,
    retry_of TEXT
  )`);
  // With hook_id first and fired_at second, the fires of one trigger can be read in order of time
  // without a sort.
  create('CREATE INDEX IF NOT EXISTS idx_hook_fires_hook ON hook_fires (hook_id, fired_at)');
  add('hook_fires', 'node_id TEXT', 'event_json TEXT', 'knowledge_json TEXT', 'retry_of TEXT');
  // A fire can be retried by one row at most: if B has retry_of A, inserting C with retry_of A
  // fails. Ordinary fires have null there and stay out of the index. It must follow the `add` that
  // brings retry_of to older databases.
  create(`CREATE UNIQUE INDEX IF NOT EXISTS idx_hook_fires_retry_of
    ON hook_fires (retry_of) WHERE retry_of IS NOT NULL`);

  // ---- Mini apps

  create(`CREATE TABLE IF NOT EXISTS app_workflows (
    app_job_id TEXT NOT NULL,
    workflow_job_id TEXT NOT NULL UNIQUE,
    alias TEXT NOT NULL,
    sort INTEGER DEFAULT 0,
    source_job_id TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (app_job_id, alias)
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_app_workflows_app ON app_workflows (app_job_id)');

  // ---- The business map

  create(`CREATE TABLE IF NOT EXISTS map_businesses (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    color TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    package_json TEXT
  )`);
  add('map_businesses', 'description TEXT', 'logical_key TEXT', 'package_json TEXT');

  create(`CREATE TABLE IF NOT EXISTS map_pipelines (
    id TEXT PRIMARY KEY,
    business_id TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  add('map_pipelines', 'description TEXT', 'logical_key TEXT');
  create('CREATE INDEX IF NOT EXISTS idx_map_pipelines_biz ON map_pipelines (business_id)');

  create(`CREATE TABLE IF NOT EXISTS map_nodes (
    id TEXT PRIMARY KEY,
    pipeline_id TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    execution_mode TEXT,
    contract_json TEXT,
    logical_key TEXT
  )`);
  add('map_nodes', 'description TEXT', 'execution_mode TEXT', 'contract_json TEXT', 'logical_key TEXT');
  // A marker of older releases.
  if (hasColumn(db, 'map_nodes', 'start')) db.exec('ALTER TABLE map_nodes DROP COLUMN start');
  create('CREATE INDEX IF NOT EXISTS idx_map_nodes_pipe ON map_nodes (pipeline_id)');

  // An item can be mounted once on a node, but on many nodes. item_type belongs to the rule, so
  // the same item_id under two types counts as two items.
  create(`CREATE TABLE IF NOT EXISTS map_mounts (
    id TEXT PRIMARY KEY,
    node_id TEXT NOT NULL,
    item_type TEXT NOT NULL,
    item_id TEXT NOT NULL,
    alias TEXT,
    config_json TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    UNIQUE (node_id, item_type, item_id)
  )`);
  add('map_mounts', 'config_json TEXT', 'logical_key TEXT');
  create('CREATE INDEX IF NOT EXISTS idx_map_mounts_node ON map_mounts (node_id)');

  // Links have no unique rule beyond their id: the same two nodes can be joined several times and
  // in both directions.
  create(`CREATE TABLE IF NOT EXISTS map_links (
    id TEXT PRIMARY KEY,
    from_node_id TEXT NOT NULL,
    to_node_id TEXT NOT NULL,
    label TEXT,
    kind TEXT DEFAULT 'ref',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  add('map_links', 'logical_key TEXT');

  create(`CREATE TABLE IF NOT EXISTS map_data_refs (
    id TEXT PRIMARY KEY,
    business_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    ref_id TEXT NOT NULL,
    alias TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    UNIQUE (business_id, kind, ref_id)
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_map_data_refs_biz ON map_data_refs (business_id)');
  add('map_data_refs', 'logical_key TEXT');

  // SQLite refuses a mode other than these two. Allowing a third in this text would change new
  // databases only, as an existing table keeps its CHECK.
  create(`CREATE TABLE IF NOT EXISTS map_node_knowledge (
    node_id TEXT NOT NULL,
    data_ref_id TEXT NOT NULL,
    mode TEXT NOT NULL CHECK (mode IN ('required', 'on_demand')),
    query TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (node_id, data_ref_id)
  )`);
  // The primary key starts with node_id and is no help in finding the nodes that use a given
  // data_ref_id, which this index does.
  create('CREATE INDEX IF NOT EXISTS idx_map_node_knowledge_ref ON map_node_knowledge (data_ref_id)');

  create(`CREATE TABLE IF NOT EXISTS map_execution_knowledge_calls (
    id TEXT PRIMARY KEY,
    execution_id TEXT NOT NULL,
    caller TEXT NOT NULL,
    data_ref_id TEXT,
    query TEXT,
    status TEXT NOT NULL,
    error TEXT,
    sources_json TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  // Reads the calls of one execution by time. Calls stored within the same second by the default
  // of created_at are equal here, so their order isn't settled by it.
  create(`CREATE INDEX IF NOT EXISTS idx_map_knowledge_calls_execution
    ON map_execution_knowledge_calls (execution_id, created_at)`);

  // ---- Business tables

  create(`CREATE TABLE IF NOT EXISTS map_tables (
    id TEXT PRIMARY KEY,
    node_id TEXT NOT NULL,
    business_id TEXT,
    name TEXT NOT NULL,
    icon TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  add('map_tables', 'business_id TEXT', 'logical_key TEXT');
  // Fills in the business of tables that have none, by way of their node and its pipeline: a table
  // on node N, with N in pipeline P of business B, gets B. Tables that have a business are left
  // alone. If the node or pipeline is gone, the subquery gives null and the row is tried again at
  // the next start.
  db.exec(`UPDATE map_tables SET business_id = (
      SELECT map_pipelines.business_id FROM map_nodes
      JOIN map_pipelines ON map_pipelines.id = map_nodes.pipeline_id
      WHERE map_nodes.id = map_tables.node_id
    ) WHERE business_id IS NULL OR business_id = ''`);
  create('CREATE INDEX IF NOT EXISTS idx_map_tables_biz ON map_tables (business_id)');
  create('CREATE INDEX IF NOT EXISTS idx_map_tables_node ON map_tables (node_id)');

  // The schema doesn't tie `type` to options_json or ref_table_id: either may be null or set for
  // any type, so their agreement rests with the writer.
  create(`CREATE TABLE IF NOT EXISTS map_table_fields (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL,
    name TEXT NOT NULL,
    type TEXT NOT NULL DEFAULT 'text',
    options_json TEXT,
    ref_table_id TEXT,
    required INTEGER DEFAULT 0,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_map_table_fields_table ON map_table_fields (table_id)');
  add('map_table_fields', 'logical_key TEXT');

  // The values of a row lie together in one JSON text, so a new field is a row in map_table_fields
  // and needs no ALTER TABLE. SQLite checks neither the JSON nor the `required` flag of a field.
  create(`CREATE TABLE IF NOT EXISTS map_table_rows (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL,
    values_json TEXT NOT NULL DEFAULT '{}',
    created_by TEXT DEFAULT 'user',
    updated_by TEXT DEFAULT 'user',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_map_table_rows_table ON map_table_rows (table_id)');

  // ---- Team twins

  create(`CREATE TABLE IF NOT EXISTS twin_local_identity (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    company_id TEXT NOT NULL,
    member_id TEXT NOT NULL,
    member_name TEXT NOT NULL,
    role TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    device_token TEXT NOT NULL,
    server_url TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    customer_id TEXT,
    user_id TEXT,
    teams_json TEXT NOT NULL DEFAULT '[]'
  )`);
  // An identity stored before these columns existed keeps null as customer and user, and gets an
  // empty list of teams.
  add('twin_local_identity', 'customer_id TEXT', 'user_id TEXT', `teams_json TEXT NOT NULL DEFAULT '[]'`);

  create(`CREATE TABLE IF NOT EXISTS twin_replicas (
    twin_id TEXT PRIMARY KEY,
    company_id TEXT NOT NULL,
    name TEXT NOT NULL,
    shell_id TEXT NOT NULL,
    active_release_id TEXT,
    shell_json TEXT,
    projection_json TEXT NOT NULL,
    cursor INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    customer_id TEXT,
    access_state TEXT NOT NULL DEFAULT 'active',
    audience_json TEXT
  )`);
  // Replicas that are already stored count as 'active' from here on, while their customer and
  // audience stay null until something writes them.
  add(
    'twin_replicas',
    'customer_id TEXT',
    `access_state TEXT NOT NULL DEFAULT 'active'`,
    'audience_json TEXT',
  );

  // Two rules hold within a twin: a fact is stored once, and a seq belongs to one fact. Storing a
  // known fact under a new seq breaks the first, another fact under a used seq the second.
  create(`CREATE TABLE IF NOT EXISTS twin_confirmed_facts (
    twin_id TEXT NOT NULL,
    fact_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    fact_json TEXT NOT NULL,
    PRIMARY KEY (twin_id, fact_id),
    UNIQUE (twin_id, seq)
  )`);
  create('CREATE INDEX IF NOT EXISTS idx_twin_confirmed_pull ON twin_confirmed_facts (twin_id, seq)');

  // The key is the same pair as in the confirmed facts, so a fact can wait here only once per
  // twin. Nothing in the schema removes it when it appears over there.
  create(`CREATE TABLE IF NOT EXISTS twin_outbox (
    twin_id TEXT NOT NULL,
    fact_id TEXT NOT NULL,
    fact_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    error_code TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (twin_id, fact_id)
  )`);
  // Fits a search for one twin's facts of one status, oldest first: the two equal columns lead and
  // created_at gives the order.
  create('CREATE INDEX IF NOT EXISTS idx_twin_outbox_status ON twin_outbox (twin_id, status, created_at)');

  // A capability of a twin is bound to one item at a time; binding it anew has to replace or
  // update the row, as a second insert fails.
  create(`CREATE TABLE IF NOT EXISTS twin_capability_bindings (
    twin_id TEXT NOT NULL,
    capability_key TEXT NOT NULL,
    item_type TEXT NOT NULL,
    item_id TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (twin_id, capability_key)
  )`);

  // ---- Usage of the official model channel

  create(`CREATE TABLE IF NOT EXISTS token_usage_attempts (
    attempt_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    billing_model TEXT NOT NULL,
    started_hour TEXT NOT NULL,
    completed_hour TEXT,
    request_input_tokens INTEGER NOT NULL DEFAULT 0,
    observed_output_tokens INTEGER NOT NULL DEFAULT 0,
    tokens_in INTEGER,
    tokens_out INTEGER,
    price_snapshot_json TEXT NOT NULL,
    usage_source TEXT,
    status TEXT NOT NULL DEFAULT 'started',
    report_id TEXT,
    error TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  create(`CREATE INDEX IF NOT EXISTS idx_token_attempts_report
    ON token_usage_attempts (report_id, key_hint, completed_hour)`);

  // Both token counts are required here, whereas an attempt may lack them. created_at has no
  // default, unlike updated_at: an insert that leaves it out stores null.
  create(`CREATE TABLE IF NOT EXISTS token_usage_reports (
    report_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    billing_model TEXT NOT NULL,
    window_hour TEXT NOT NULL,
    tokens_in INTEGER NOT NULL,
    tokens_out INTEGER NOT NULL,
    price_snapshot_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    reject_reason TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    next_retry_at TEXT,
    created_at DATETIME,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  create(`CREATE INDEX IF NOT EXISTS idx_token_reports_status
    ON token_usage_reports (status, next_retry_at, created_at)`);

  create(`CREATE TABLE IF NOT EXISTS token_key_acks (
    key_id TEXT PRIMARY KEY,
    key_hint TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  // The CHECK keeps this to a single row. An insert without an id gets 1 in the empty table, but
  // would get 2 next and fail, so later writes have to replace or update row 1.
  create(`CREATE TABLE IF NOT EXISTS token_channel_state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    snapshot_json TEXT NOT NULL,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
}

/** The column may be there already, and the table may only be created further down. */
function addColumn(db: Database, statement: string): void {
  // SQLite's ADD COLUMN has no IF NOT EXISTS, so the statement is simply tried and its error
  // sorted out afterwards.
  try {
    db.exec(statement);
  } catch (error) {
    const reason = (error as Error).message;
    // Matches the wording of SQLite's own messages. A duplicate means the work is done; a missing
    // table will get the column from its creation.
    if (/duplicate column name|no such table/i.test(reason)) return;
    console.error(`[DB] Migration failed: ${statement} — ${reason}`);
    // Thrown on, so that applySchema doesn't carry on without a column that later statements may
    // need.
    throw error;
  }
}

function hasColumn(db: Database, table: string, column: string): boolean {
  return db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined;
}

/** Older releases stored agent ids with the prefix of their adapter. */
function storeBareAgentIds(db: Database): void {
  // The first name of each entry is the table, the rest are its columns with agent ids.
  for (const [table, ...columns] of [
    ['jobs', 'agent'],
    ['job_steps', 'agent'],
    ['tasks', 'agent'],
    ['message_log', 'from_agent', 'to_agent'],
  ]) {
    // One look at each row: the chat history may be long, and nearly always there is nothing to do.
    const prefixed = columns.map(column => `${column} LIKE 'crewai:%'`);
    // LIKE ignores the case of ASCII letters by default, so 'CrewAI:' is found too. A table
    // without any hit is left without a write.
    if (!db.prepare(`SELECT 1 FROM ${table} WHERE ${prefixed.join(' OR ')} LIMIT 1`).get()) continue;
    for (const column of columns) {
      // substr counts from 1 and 'crewai:' has 7 characters, so 8 is the first one behind it:
      // 'crewai:writer' becomes 'writer'. The WHERE is needed again, since a message may have the
      // prefix in only one of its two columns, and a bare id would lose its first 7 characters.
      const { changes } = db
        .prepare(`UPDATE ${table} SET ${column} = substr(${column}, 8) WHERE ${column} LIKE 'crewai:%'`)
        .run();
      // The message says that the prefix was stripped from this column and in how many rows;
      // columns without a change stay silent.
      if (changes > 0) console.log(`[DB] M1 迁移: ${table}.${column} 剥离 crewai: 前缀 ${changes} 行`);
    }
  }
}
