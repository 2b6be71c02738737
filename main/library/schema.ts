/** Runs at every start, so it also adds tables that older files lack. */
export const creationScript = `
  CREATE TABLE IF NOT EXISTS product_jobs (
    id TEXT PRIMARY KEY,
    user_id TEXT,
    provider_id TEXT NOT NULL,
    status TEXT NOT NULL,
    source_image_path TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    payload_json TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_product_jobs_created_at ON product_jobs (created_at DESC);
  CREATE TABLE IF NOT EXISTS product_job_trash (
    job_id TEXT PRIMARY KEY,
    deleted_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_product_job_trash_deleted_at ON product_job_trash (deleted_at DESC);
  CREATE TABLE IF NOT EXISTS local_users (
    id TEXT PRIMARY KEY,
    username TEXT NOT NULL UNIQUE,
    password_hash TEXT NOT NULL,
    salt TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS wallet_transactions (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    type TEXT NOT NULL,
    amount_cents INTEGER NOT NULL,
    provider_id TEXT,
    model_id TEXT,
    job_id TEXT,
    note TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_wallet_transactions_user_created_at ON wallet_transactions (user_id, created_at DESC);
  CREATE TABLE IF NOT EXISTS generation_workspaces (
    user_id TEXT PRIMARY KEY,
    snapshot_json TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS personal_gallery (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    image_path TEXT NOT NULL,
    media_type TEXT NOT NULL DEFAULT 'image',
    title TEXT NOT NULL,
    provider_id TEXT,
    model_id TEXT,
    job_id TEXT,
    preset_id TEXT,
    sort_order INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE(user_id, image_path)
  );
  CREATE INDEX IF NOT EXISTS idx_personal_gallery_user_sort ON personal_gallery (user_id, sort_order ASC, created_at ASC);
  CREATE TABLE IF NOT EXISTS canvas_projects (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    canvas_kind TEXT NOT NULL DEFAULT 'personal',
    title TEXT NOT NULL,
    width INTEGER NOT NULL,
    height INTEGER NOT NULL,
    background TEXT NOT NULL,
    nodes_json TEXT NOT NULL,
    workflow_nodes_json TEXT,
    workflow_edges_json TEXT,
    workflow_queue_json TEXT,
    workflow_schema_version INTEGER NOT NULL DEFAULT 1,
    graph_revision INTEGER NOT NULL DEFAULT 0,
    repair_source_json TEXT,
    personal_history_json TEXT,
    workflow_settings_json TEXT,
    legacy_activity_json TEXT,
    viewport_json TEXT,
    grid_enabled INTEGER NOT NULL DEFAULT 1,
    snap_enabled INTEGER NOT NULL DEFAULT 1,
    selected_node_ids_json TEXT,
    thumbnail_path TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_projects_user_updated ON canvas_projects (user_id, updated_at DESC);
  CREATE TABLE IF NOT EXISTS canvas_project_tombstones (
    user_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    deleted_at TEXT NOT NULL,
    PRIMARY KEY (user_id, project_id)
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_project_tombstones_user_deleted ON canvas_project_tombstones (user_id, deleted_at DESC);
  CREATE TABLE IF NOT EXISTS canvas_project_versions (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    version INTEGER NOT NULL,
    reason TEXT NOT NULL,
    snapshot_json TEXT NOT NULL,
    thumbnail_path TEXT,
    created_at TEXT NOT NULL,
    UNIQUE(project_id, version)
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_versions_project_version ON canvas_project_versions (user_id, project_id, version DESC);
  CREATE TABLE IF NOT EXISTS canvas_queue_items (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    source_path TEXT NOT NULL,
    original_path TEXT NOT NULL,
    display_name TEXT NOT NULL,
    content_hash TEXT NOT NULL,
    status TEXT NOT NULL,
    sort_order INTEGER NOT NULL,
    attempt INTEGER NOT NULL DEFAULT 0,
    active_run_id TEXT,
    error TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE(project_id, content_hash)
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_queue_project_order ON canvas_queue_items (project_id, sort_order ASC, created_at ASC);
  CREATE INDEX IF NOT EXISTS idx_canvas_queue_user_status ON canvas_queue_items (user_id, status, updated_at DESC);
  CREATE TABLE IF NOT EXISTS canvas_workflow_runs (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    queue_item_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    graph_revision INTEGER NOT NULL,
    status TEXT NOT NULL,
    workflow_snapshot_json TEXT NOT NULL,
    error TEXT,
    created_at TEXT NOT NULL,
    started_at TEXT,
    finished_at TEXT,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_runs_project_created ON canvas_workflow_runs (project_id, created_at DESC);
  CREATE TABLE IF NOT EXISTS canvas_run_steps (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL,
    node_id TEXT NOT NULL,
    node_title TEXT NOT NULL,
    status TEXT NOT NULL,
    attempt INTEGER NOT NULL DEFAULT 0,
    idempotency_key TEXT NOT NULL UNIQUE,
    remote_job_id TEXT,
    output_paths_json TEXT NOT NULL,
    selected_output_index INTEGER,
    selected_output_indices_json TEXT,
    dismissed_output_indices_json TEXT,
    estimated_points REAL,
    charged_points REAL,
    stale INTEGER NOT NULL DEFAULT 0,
    manual_overrides_json TEXT,
    prompt TEXT,
    error TEXT,
    created_at TEXT NOT NULL,
    started_at TEXT,
    finished_at TEXT,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_canvas_steps_run ON canvas_run_steps (run_id, created_at ASC);
  CREATE TABLE IF NOT EXISTS cloud_sync_state (
    user_id TEXT PRIMARY KEY,
    started_at TEXT NOT NULL,
    cursor TEXT,
    last_sync_at TEXT,
    cache_limit_bytes INTEGER NOT NULL DEFAULT 10737418240
  );
  CREATE TABLE IF NOT EXISTS cloud_sync_entities (
    user_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    local_id TEXT NOT NULL,
    cloud_item_id TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 0,
    content_hash TEXT NOT NULL DEFAULT '',
    asset_refs_json TEXT NOT NULL DEFAULT '[]',
    sync_status TEXT NOT NULL DEFAULT 'pending',
    last_local_updated_at TEXT,
    last_cloud_updated_at TEXT,
    error TEXT,
    PRIMARY KEY (user_id, kind, local_id)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_cloud_sync_entities_cloud_item ON cloud_sync_entities (user_id, cloud_item_id);
  CREATE INDEX IF NOT EXISTS idx_cloud_sync_entities_status ON cloud_sync_entities (user_id, sync_status);
  CREATE TABLE IF NOT EXISTS cloud_asset_cache (
    asset_id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    item_id TEXT,
    local_path TEXT NOT NULL,
    size_bytes INTEGER NOT NULL,
    sha256 TEXT NOT NULL,
    last_accessed_at TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_cloud_asset_cache_lru ON cloud_asset_cache (user_id, last_accessed_at ASC);
`;

/** Columns that came after their tables: older files get them at the start. */
export const laterColumns: [table: string, column: string, declaration: string][] = [
  ['product_jobs', 'user_id', 'TEXT'],
  ['personal_gallery', 'media_type', "TEXT NOT NULL DEFAULT 'image'"],
  ['canvas_projects', 'canvas_kind', "TEXT NOT NULL DEFAULT 'personal'"],
  ['canvas_projects', 'workflow_nodes_json', 'TEXT'],
  ['canvas_projects', 'workflow_edges_json', 'TEXT'],
  ['canvas_projects', 'workflow_queue_json', 'TEXT'],
  ['canvas_projects', 'workflow_schema_version', 'INTEGER NOT NULL DEFAULT 1'],
  ['canvas_projects', 'graph_revision', 'INTEGER NOT NULL DEFAULT 0'],
  ['canvas_projects', 'repair_source_json', 'TEXT'],
  ['canvas_projects', 'personal_history_json', 'TEXT'],
  ['canvas_projects', 'workflow_settings_json', 'TEXT'],
  ['canvas_projects', 'legacy_activity_json', 'TEXT'],
  ['canvas_projects', 'viewport_json', 'TEXT'],
  ['canvas_projects', 'grid_enabled', 'INTEGER NOT NULL DEFAULT 1'],
  ['canvas_projects', 'snap_enabled', 'INTEGER NOT NULL DEFAULT 1'],
  ['canvas_projects', 'selected_node_ids_json', 'TEXT'],
  ['canvas_projects', 'cloud_extensions_json', 'TEXT'],
  ['canvas_queue_items', 'agreed_points_json', 'TEXT'],
  ['canvas_run_steps', 'manual_overrides_json', 'TEXT'],
  ['canvas_run_steps', 'selected_output_index', 'INTEGER'],
  ['canvas_run_steps', 'selected_output_indices_json', 'TEXT'],
  ['canvas_run_steps', 'dismissed_output_indices_json', 'TEXT'],
  ['canvas_run_steps', 'estimated_points', 'REAL'],
  ['canvas_run_steps', 'charged_points', 'REAL'],
  ['canvas_run_steps', 'stale', 'INTEGER NOT NULL DEFAULT 0'],
  ['cloud_sync_entities', 'asset_refs_json', "TEXT NOT NULL DEFAULT '[]'"],
  ['cloud_sync_entities', 'agreed_hash', 'TEXT'],
  ['cloud_sync_entities', 'agreed_parts_json', 'TEXT'],
];

/** The key under which a job was ordered, as an index can hold it: a damaged record has none. */
export const orderKey =
  "CASE WHEN json_valid(payload_json) THEN trim(json_extract(payload_json, '$.request.idempotencyKey')) END";
/**
 * Doubles as the condition of a partial index, which SQLite uses only when a query's own condition
 * implies it. So a query should take this text over as it is and also name the user, the indexed
 * column. A job enters the index with one of these two statuses and leaves it with any other,
 * which keeps it short however many finished jobs pile up. A new wording here doesn't reach an
 * index that already exists: IF NOT EXISTS goes by the name alone and keeps the old condition. In
 * a join, `status` needs to be unambiguous, since it names no table.
 */
export const isOpen = "status IN ('queued', 'running')";
/**
 * True for a text that doesn't parse: `{"id":` gives 0 from json_valid and so 1 here, while `{}`
 * gives 0 and stays out of the index. The column is NOT NULL, so the answer is never null. The
 * text is parsed when a row is written, not at each search, which is what makes looking for
 * damaged jobs cheap. Such jobs have a null order key, so a search by that key cannot find them,
 * but one by this condition can. NOT binds more loosely than a comparison: put brackets around it
 * before comparing its result with anything.
 */
export const isDamaged = 'NOT json_valid(payload_json)';
/**
 * A plain text search, so it also works on damaged records, where json_extract would raise an
 * error. It finds candidates only: `{"trashedResults":[]}` matches although nothing is in the bin,
 * and so does the name at any depth, so a reader still has to look at the parsed list. The quotes
 * belong to the pattern: a longer name such as "trashedResultsOld" doesn't match, nor does the
 * quoted word inside a JSON string, where a backslash stands before the closing quote. GLOB heeds
 * letter case. With a star in front no ordinary index on the text could help, hence the partial
 * one.
 */
export const hasTrashedResults = `payload_json GLOB '*"trashedResults"*'`;

/**
 * They need the later columns. Without them each order, each look into the bin and each return to the window would read
 * the text of all jobs: hundreds of megabytes after some years.
 */
export const jobIndexes = `
  CREATE INDEX IF NOT EXISTS idx_product_jobs_user_created_at ON product_jobs (user_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_product_jobs_order_key ON product_jobs (user_id, ${orderKey});
  CREATE INDEX IF NOT EXISTS idx_product_jobs_source ON product_jobs (user_id, source_image_path);
  CREATE INDEX IF NOT EXISTS idx_product_jobs_open ON product_jobs (user_id) WHERE ${isOpen};
  CREATE INDEX IF NOT EXISTS idx_product_jobs_damaged ON product_jobs (user_id) WHERE ${isDamaged};
  CREATE INDEX IF NOT EXISTS idx_product_jobs_trashed_results ON product_jobs (user_id) WHERE ${hasTrashedResults};
`;
