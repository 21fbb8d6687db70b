/*
 * Teaches the companion from uploaded documents and reports how far that has come. Registering a
 * document adds its row and processes it at once, and the outcome is written to the row instead of
 * being thrown. The state is derived from these rows and the memory's head. A document is done,
 * unsupported or still pending, and a pending one is tried again through `advanceSources`, under
 * the version that `readSourceState` gave out.
 */
import type { MemorySourceSyncState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { extractChunks } from "../documents/text/extraction.ts";
import { contentPath } from "../files/contentStore.ts";
import { findFile } from "../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { readHead, type Member } from "./facts.ts";
import { learnTurns } from "./learning.ts";

/** Documents from which the companion learns about the member who uploaded them. */

export const MEMORY_DOCUMENT = "COMPANION_MEMORY";

/**
 * A row goes with its file or its membership. `is_done` 0 without a failure means that no attempt
 * has ended yet.
 */
export const documentsMigration = `
  CREATE TABLE companion_documents (
    file_id TEXT PRIMARY KEY REFERENCES files ON DELETE CASCADE,
    tenant_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    learned_facts INTEGER NOT NULL DEFAULT 0,
    is_done INTEGER NOT NULL DEFAULT 0,
    failure TEXT,
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

const BATCH = 20;
const MAX_PASSAGES = 200;

async function learnDocument(plane: ControlPlane, caller: WorkspaceCaller, fileId: string): Promise<void> {
  const file = findFile(plane, fileId);
  if (!file) return;
  const job = { content: contentPath(plane, fileId), mediaType: file.mediaType };
  const result = await extractChunks(job, caller.signal);
  // Whatever the extraction failure was, it gets this code. `readSourceState` and `advanceSources`
  // compare the stored text with it, so the three must stay the same.
  if ("failure" in result) throw new ApiError(422, "MEMORY_SOURCE_FORMAT_UNSUPPORTED");
  // Numbered before the cut into batches, so no two passages share a number: 45 passages become
  // 1–20, 21–40 and 41–45.
  const turns = result.chunks
    .slice(0, MAX_PASSAGES)
    .map(({ content }, index) => ({ sourceSequence: index + 1, text: content }));
  for (let start = 0; start < turns.length; start += BATCH) {
    const batch = turns.slice(start, start + BATCH);
    const { learnedFactCount } = await learnTurns(plane, caller, `document:${fileId}`, batch, false);
    // Counted after each batch, so what was learned before a later batch failed stays counted. A
    // new attempt adds to it.
    plane.sql.run`UPDATE companion_documents SET learned_facts = learned_facts + ${learnedFactCount}
      WHERE file_id = ${fileId}`;
  }
}

async function processDocument(plane: ControlPlane, caller: WorkspaceCaller, fileId: string): Promise<void> {
  let failure: string | null = null;
  try {
    await learnDocument(plane, caller, fileId);
  } catch (caught) {
    // An `ApiError` keeps its message, which the state later shows as `errorCode`; other errors
    // share one code.
    failure = caught instanceof ApiError ? caught.message : "MEMORY_SOURCE_FAILED";
  }
  // Success also clears the failure of an earlier attempt.
  plane.sql.run`UPDATE companion_documents SET is_done = ${failure === null ? 1 : 0}, failure = ${failure}
    WHERE file_id = ${fileId}`;
}

/** A document that can't be learned from now is kept, and tried again when the member asks. */
export async function registerDocument(plane: ControlPlane, caller: WorkspaceCaller, fileId: string) {
  const file = findFile(plane, fileId);
  const isOwn = file?.ownerType === MEMORY_DOCUMENT && file.ownerAccountId === caller.actorId;
  // A missing file, another member's and one of another workspace get the same answer, so the
  // caller can't tell them apart.
  if (!isOwn || file.workspaceId !== caller.workspaceId) throw new ApiError(404, "FILE_NOT_FOUND");
  const { changes } = plane.sql.run`INSERT OR IGNORE INTO companion_documents
      (file_id, tenant_id, workspace_id, actor_id)
    VALUES (${fileId}, ${caller.tenantId}, ${caller.workspaceId}, ${caller.actorId})`;
  // Registering again inserts nothing and so starts no second attempt, even after a failure.
  if (changes > 0) await processDocument(plane, caller, fileId);
  return { id: fileId, name: file.fileName };
}

const documentsOf = ({ sql }: ControlPlane, { workspaceId, actorId }: Member) =>
  sql.all`SELECT file_id, learned_facts, is_done, failure FROM companion_documents
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} ORDER BY rowid`;

export function readSourceState(plane: ControlPlane, member: Member): MemorySourceSyncState {
  const documents = documentsOf(plane, member);
  const { version, learningEnabled, policyVersion } = readHead(plane, member);
  const done = documents.filter((document) => document["is_done"] === 1);
  const failed = documents.filter((document) => document["failure"] !== null);
  const unsupported = failed.filter(({ failure }) => failure === "MEMORY_SOURCE_FORMAT_UNSUPPORTED");
  // Of 5 documents with 2 done, 1 unsupported, 1 failed otherwise and 1 unfinished, 2 are pending:
  // the phase is "blocked", 3 count as processed and 1 as failed.
  const pending = documents.length - done.length - unsupported.length;
  const phase = pending > 0 ? "blocked" : "complete";
  // Changes with the memory, the learning setting's version and the number of documents or done
  // ones. An attempt that fails again and teaches nothing leaves it as it was.
  return {
    version: `${version}:${policyVersion}:${documents.length}:${done.length}`,
    memoryVersion: version,
    learningEnabled,
    phase: learningEnabled ? phase : "disabled",
    processedSourceCount: done.length + unsupported.length,
    totalSourceCount: documents.length,
    pendingSourceCount: pending,
    learnedFactCount: documents.reduce((sum, document) => sum + Number(document["learned_facts"]), 0),
    failedSourceCount: failed.length - unsupported.length,
    unsupportedSourceCount: unsupported.length,
    errorCode: (failed.find((document) => !unsupported.includes(document))?.["failure"] as string) ?? "",
  };
}

/** Tries the next document that could not be learned from. */
export async function advanceSources(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  version: string,
): Promise<MemorySourceSyncState> {
  if (readSourceState(plane, caller).version !== version)
    throw new ApiError(409, "COMPANION_MEMORY_SOURCE_SYNC_CHANGED");
  // Rows come in the order of registration, so the earliest pending document is taken. An
  // unsupported one is passed over, or it would block those behind it.
  const next = documentsOf(plane, caller).find(
    (document) => document["is_done"] === 0 && document["failure"] !== "MEMORY_SOURCE_FORMAT_UNSUPPORTED",
  );
  if (next) await processDocument(plane, caller, next["file_id"] as string);
  return readSourceState(plane, caller);
}
