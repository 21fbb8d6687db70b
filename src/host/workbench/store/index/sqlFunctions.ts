/*
 * Gives the index's connection the SQL functions that read entries out of logs, match texts and
 * sort out memory requests. Queries on the effective-history view chain the first two: one fetches
 * an entry's JSON, the other makes search text of it. Both must be registered on a connection
 * before that view is read there.
 */
import type { SQLOutputValue } from "node:sqlite";
import { isMemoryRequest, refusesMemory } from "@corvane/client-sdk/digitalCompanion/memory/refusal.ts";
import { isWorkbenchSteeringMessageId } from "@corvane/client-sdk/workbench/messageIds.ts";
import { nameMatchesQuery } from "@corvane/localization/index.ts";
import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import { workbenchHistorySearchText } from "../../../../main/workbench/sessions/workbenchSearch.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import type { SessionFolder } from "../folder.ts";
import { readIndexedEntry } from "./entries.ts";

/**
 * Plain String() would turn NULL into the word "null", which would then be matched or hashed as
 * text.
 */
const textOf = (value: SQLOutputValue): string => (value === null ? "" : String(value));

/** Functions for query conditions that SQL cannot express. */
export function registerFunctions(folder: SessionFolder): void {
  const { database } = folder;
  const pure = { deterministic: true };
  // Not declared deterministic, for the answer depends on the log file, and a call may replace the
  // folder's read window.
  database.function("workbench_read_entry", (sessionId, offset, length, digest) =>
    readIndexedEntry(folder, String(sessionId), offset, length, digest),
  );
  database.function("workbench_search_text", pure, (entry) =>
    normalizeWorkbenchSearchText(workbenchHistorySearchText(JSON.parse(String(entry)))),
  );
  // SQLite has no booleans, so a match comes back as 1 or 0.
  database.function("workbench_matches_query", pure, (text, query) =>
    Number(nameMatchesQuery(String(text), String(query))),
  );
  database.function("workbench_name_matches", pure, (name, query) =>
    Number(nameMatchesQuery(normalizeWorkbenchSearchText(textOf(name)), String(query))),
  );
  database.function("workbench_is_steering", pure, (messageId) =>
    Number(isWorkbenchSteeringMessageId(typeof messageId === "string" ? messageId : undefined)),
  );
  database.function("companion_memory_refused", pure, (text) => Number(refusesMemory(textOf(text))));
  database.function("companion_memory_requested", pure, (text) => Number(isMemoryRequest(textOf(text))));
  database.function("companion_memory_digest", pure, (text) => sha256Bytes(textOf(text)));
}
