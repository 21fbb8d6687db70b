import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isUploader } from "../../files/owners.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { isAdministrator } from "../governance/policy.ts";
import { mayReadSteps } from "./readers.ts";
import { RUN_FILE_OWNER, selectRuns, type StoredRun } from "./store.ts";

/** What a run was started with and what its steps have fetched is for those who read its steps. */

export const CREATE_RUN_FILES = `
  CREATE TABLE orchestration_run_files (
    file_id TEXT NOT NULL REFERENCES files ON DELETE CASCADE,
    run_id TEXT NOT NULL REFERENCES orchestration_runs (id) ON DELETE CASCADE,
    PRIMARY KEY (file_id, run_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX orchestration_run_files_of_run ON orchestration_run_files (run_id)`;

const UUID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

/** Of all that the values name, only files that the run's starter has uploaded or its steps have fetched. */
export function noteRunFiles({ sql }: ControlPlane, run: StoredRun, values: unknown): void {
  const ids = JSON.stringify(values).match(UUID);
  if (ids)
    sql.run`INSERT OR IGNORE INTO orchestration_run_files SELECT id, ${run.id} FROM files
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))
        AND owner_type = ${RUN_FILE_OWNER} AND uploaded_by = ${run.startedBy}`;
}

export const runsWithFile = (plane: ControlPlane, fileId: string): StoredRun[] =>
  selectRuns(plane, fragment`id IN (SELECT run_id FROM orchestration_run_files WHERE file_id = ${fileId})`);

/** For a run that goes on where another has ended, also when somebody else has started it. */
export function takeOverRunFiles({ sql }: ControlPlane, earlier: StoredRun, run: StoredRun): void {
  sql.run`INSERT OR IGNORE INTO orchestration_run_files
    SELECT file_id, ${run.id} FROM orchestration_run_files WHERE run_id = ${earlier.id}`;
}

export function canReadRunFile(plane: ControlPlane, caller: WorkspaceCaller, file: FileRecord): boolean {
  if (isUploader(caller, file)) return true;
  const runs = runsWithFile(plane, file.id);
  // Of earlier files nobody has noted where they belong.
  return runs.length === 0 ? isAdministrator(caller) : runs.some((run) => mayReadSteps(plane, caller, run));
}
