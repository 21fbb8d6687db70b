import {
  companionTranscriptRows,
  type CompanionTranscriptRow,
} from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { SessionFolder } from "../folder.ts";
import { isIndexLost } from "../indexFailures.ts";

/** Other reads of the thread, and the host that receives the rows, get their turn between two pages. */
const PAGE_CONVERSATIONS = 250;
const PAGE_CHARACTERS = 256 * 1024;

/** The conversation that a page ended with. */
export interface TranscriptPlace {
  readonly updatedAt: number;
  readonly id: string;
}

export interface TranscriptPage {
  readonly rows: readonly CompanionTranscriptRow[];
  readonly next?: TranscriptPlace;
}

/** What was said and answered in the owner's own conversations, the newest conversation first. */
export function memoryTranscriptPage(
  folder: SessionFolder,
  owner: WorkbenchOwnerScope,
  excluded: ReadonlyMap<string, ReadonlySet<number>>,
  hidden: ReadonlySet<string>,
  after: TranscriptPlace = { updatedAt: Number.MAX_SAFE_INTEGER, id: "" },
): TranscriptPage {
  const { sql } = folder;
  const { tenantId, workspaceId, actorId } = owner;
  const sessions = sql.all`SELECT id, updated_at FROM workbench_listed_sessions
    WHERE workspace_id = ${workspaceId} AND owner_tenant = ${tenantId} AND owner_workspace = ${workspaceId}
      AND owner_actor = ${actorId} AND updated_at <= ${after.updatedAt}
      AND (updated_at < ${after.updatedAt} OR id > ${after.id})
      AND summary_json ->> '$.legacyWorkerId' IS NULL
      AND summary_json ->> '$.remoteRecord' IS NULL AND summary_json ->> '$.orchestrationRecord' IS NULL
      AND (experience <> 'digital-companion'
        OR summary_json ->> '$.directoryBookmark' = ${`digital-companion:${tenantId}:${actorId}`})
    ORDER BY updated_at DESC, id LIMIT ${PAGE_CONVERSATIONS}`;
  const rows: CompanionTranscriptRow[] = [];
  let characters = 0;
  for (const session of sessions) {
    const [id, updatedAt] = [String(session["id"]), Number(session["updated_at"])];
    if (!hidden.has(id))
      for (const row of rowsOf(folder, id, excluded.get(id) ?? new Set(), String(updatedAt))) {
        rows.push(row);
        characters += row.body.length;
      }
    if (characters >= PAGE_CHARACTERS) return { rows, next: { updatedAt, id } };
  }
  const last = sessions.length < PAGE_CONVERSATIONS ? undefined : sessions.at(-1);
  return { rows, ...(last && { next: { updatedAt: Number(last["updated_at"]), id: String(last["id"]) } }) };
}

function rowsOf(
  folder: SessionFolder,
  sessionId: string,
  excluded: ReadonlySet<number>,
  version: string,
): CompanionTranscriptRow[] {
  try {
    const entries = folder.sql.all`SELECT entry_json FROM workbench_effective_history
      WHERE session_id = ${sessionId} AND kind IN ('user-message', 'agent-message', 'user-stopped', 'error')
      ORDER BY sequence`.map((row) => JSON.parse(String(row["entry_json"])) as StructuredHistoryEntry);
    return companionTranscriptRows(sessionId, entries, excluded, version);
  } catch (failure) {
    if (isIndexLost(failure)) throw failure;
    // One damaged conversation hides no other. Opening it reports the damage.
    return [];
  }
}
