export type MissionState = 'queued' | 'running' | 'done' | 'failed' | 'interrupted';
export type StepState = MissionState | 'blocked';

export const TABLES = `
  CREATE TABLE IF NOT EXISTS missions (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL,
    manager_id TEXT NOT NULL,
    authorized_by TEXT NOT NULL,
    state TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS steps (
    id TEXT PRIMARY KEY,
    mission_id TEXT NOT NULL REFERENCES missions(id),
    employee_id TEXT NOT NULL,
    assignment_id TEXT NOT NULL,
    depends_on TEXT NOT NULL,
    state TEXT NOT NULL,
    attempt INTEGER NOT NULL DEFAULT 0,
    lease_token TEXT,
    lease_deadline INTEGER,
    evidence_sha256 TEXT,
    output_ref TEXT,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS step_orders (
    step_id TEXT PRIMARY KEY REFERENCES steps(id),
    words_sha256 TEXT NOT NULL,
    is_monitored INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_telk_org ON missions(organization_id);
  CREATE INDEX IF NOT EXISTS idx_telk_steps ON steps(state, updated_at);
  CREATE INDEX IF NOT EXISTS idx_telk_mission_steps ON steps(mission_id);`;

/** The step ids in a `depends_on` column. */
export const readDependencies = (column: string): string[] => JSON.parse(column) as string[];

/** Whether a mission has ended without finishing. It is never taken up again. */
export const hasStopped = (state: MissionState): boolean =>
  state === 'failed' || state === 'interrupted';
