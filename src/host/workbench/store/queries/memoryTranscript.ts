import {
  companionTranscriptRows,
  type CompanionTranscriptRow,
} from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import { isUnremembered } from "@corvane/client-sdk/digitalCompanion/memory/refusal.ts";
import {
  digitalPartnerTerms,
  digitalPartnerTextSearch,
} from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry, UserMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { SessionFolder } from "../folder.ts";
import { isIndexLost } from "../indexFailures.ts";

/** Other reads of the thread, and the host that receives the rows, get their turn between two pages. */
const PAGE_CONVERSATIONS = 250;
const PAGE_CHARACTERS = 256 * 1024;

/** In characters: some thousand conversations. Older ones are read again each time. */
const MAX_KEPT = 6 * 1024 * 1024;

interface ConversationTexts {
  readonly version: string;
  readonly entries: readonly StructuredHistoryEntry[];
  /** All of their texts in small letters, in which no term runs from one to the next. */
  readonly searched: string;
}

/**
 * The texts of the newest conversations. Each message to an agent waits for their search, while hardly any of them
 * has changed since the last one.
 */
class KeptTexts {
  #previous = new Map<string, ConversationTexts>();
  #current = new Map<string, ConversationTexts>();
  #length = 0;

  /** A search from the newest conversation on begins. What it doesn't come across any more is gone. */
  begin(): void {
    this.#previous = this.#current;
    this.#current = new Map();
    this.#length = 0;
  }

  take(id: string, version: string, read: () => readonly StructuredHistoryEntry[]): ConversationTexts {
    const known = this.#current.get(id) ?? this.#previous.get(id);
    const texts = known?.version === version ? known : textsOf(version, read());
    if (this.#current.has(id)) return texts;
    this.#length += texts.searched.length;
    if (this.#length <= MAX_KEPT) this.#current.set(id, texts);
    return texts;
  }

  end(): void {
    this.#previous.clear();
  }
}

const kept = new WeakMap<SessionFolder, KeptTexts>();

/** The conversation that a page ended with. */
export interface TranscriptPlace {
  readonly updatedAt: number;
  readonly id: string;
}

export interface ScoredRow {
  readonly row: CompanionTranscriptRow;
  /** How many of the query's terms stand in it. */
  readonly score: number;
}

/** Recall shows some twenty. More would only take their time on the way to it. */
const MAX_FOUND = 200;

/** Those of the newest conversations first among equals. */
export const bestOf = (rows: readonly ScoredRow[]): ScoredRow[] =>
  rows.toSorted((one, other) => other.score - one.score).slice(0, MAX_FOUND);

export interface TranscriptPage {
  readonly rows: readonly ScoredRow[];
  readonly next?: TranscriptPlace;
}

/**
 * What was said and answered in the owner's own conversations, the newest conversation first. With a query, only
 * what has to do with it, which stands in the conversations `among` if those are given.
 */
export function memoryTranscriptPage(
  folder: SessionFolder,
  owner: WorkbenchOwnerScope,
  excluded: ReadonlyMap<string, ReadonlySet<number>>,
  hidden: ReadonlySet<string>,
  query: string | undefined,
  among: readonly string[] | undefined,
  after?: TranscriptPlace,
): TranscriptPage {
  const { sql } = folder;
  const texts = kept.get(folder) ?? new KeptTexts();
  kept.set(folder, texts);
  if (!after) texts.begin();
  const terms = query === undefined ? undefined : digitalPartnerTerms(query);
  const isWanted = (text: string) => !terms || terms.some((term) => text.includes(term));
  const scoreOf = query === undefined ? () => 1 : digitalPartnerTextSearch(query);
  const start = after ?? { updatedAt: Number.MAX_SAFE_INTEGER, id: "" };
  const { tenantId, workspaceId, actorId } = owner;
  const sessions = sql.all`SELECT id, updated_at, revision FROM workbench_listed_sessions
    WHERE workspace_id = ${workspaceId}
      AND (${Number(among === undefined)} OR id IN (SELECT value FROM json_each(${JSON.stringify(among ?? [])})))
      AND owner_tenant = ${tenantId} AND owner_workspace = ${workspaceId}
      AND owner_actor = ${actorId} AND updated_at <= ${start.updatedAt}
      AND (updated_at < ${start.updatedAt} OR id > ${start.id})
      AND summary_json ->> '$.legacyWorkerId' IS NULL
      AND summary_json ->> '$.remoteRecord' IS NULL AND summary_json ->> '$.orchestrationRecord' IS NULL
      AND (experience <> 'digital-companion'
        OR summary_json ->> '$.directoryBookmark' = ${`digital-companion:${tenantId}:${actorId}`})
    ORDER BY updated_at DESC, id LIMIT ${PAGE_CONVERSATIONS}`;
  const rows: ScoredRow[] = [];
  const found = () => (query === undefined ? rows : bestOf(rows));
  let characters = 0;
  for (const session of sessions) {
    const [id, updatedAt] = [String(session["id"]), Number(session["updated_at"])];
    if (hidden.has(id)) continue;
    const { entries, searched } = texts.take(id, `${updatedAt} ${Number(session["revision"])}`, () =>
      readEntries(folder, id),
    );
    if (isWanted(searched))
      for (const row of companionTranscriptRows(
        id,
        entries,
        excluded.get(id) ?? new Set(),
        String(updatedAt),
      )) {
        const score = scoreOf(row.body);
        if (score > 0) rows.push({ row, score });
      }
    characters += searched.length;
    if (characters >= PAGE_CHARACTERS) return { rows: found(), next: { updatedAt, id } };
  }
  const last = sessions.length < PAGE_CONVERSATIONS ? undefined : sessions.at(-1);
  if (!last) texts.end();
  return {
    rows: found(),
    ...(last && { next: { updatedAt: Number(last["updated_at"]), id: String(last["id"]) } }),
  };
}

const textOf = (entry: StructuredHistoryEntry) => ("text" in entry ? entry.text : "");

function textsOf(version: string, all: readonly StructuredHistoryEntry[]): ConversationTexts {
  const entries = isUnremembered(all) ? [] : all;
  return { version, entries, searched: entries.map(textOf).join("\n").toLowerCase() };
}

function readEntries(folder: SessionFolder, sessionId: string): readonly StructuredHistoryEntry[] {
  try {
    return folder.sql.all`SELECT entry_json FROM workbench_effective_history
      WHERE session_id = ${sessionId} AND kind IN ('user-message', 'agent-message', 'user-stopped', 'error')
      ORDER BY sequence`.map((row) => {
      // The question that a message answers is long, and isn't searched.
      const { clarificationContext: _, ...entry } = JSON.parse(String(row["entry_json"])) as UserMessageEntry;
      return entry;
    });
  } catch (failure) {
    if (isIndexLost(failure)) throw failure;
    // One damaged conversation hides no other. Opening it reports the damage.
    return [];
  }
}
