/*
 * Makes short points from the answers of a conversation and stores them. Both service methods
 * authorise the workspace, load the history, open the records for one scope and language, and
 * import an older file before they look at stored hashes. The hash of a turn tells whether its
 * stored batch still fits. One method brings every answer up to date and returns all stored
 * batches, the other deals with the last answer alone.
 */
import { hash } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  parseTodayInsightBatch,
  selectTodayInsightMessages,
  selectTodayInsightTurn,
  type TodayInsightBatch,
  type TodayInsightMessage,
} from "@corvane/client-sdk/todayHome/insights.ts";
import {
  createLocalTodayInsightBatch,
  LOCAL_TODAY_INSIGHT_CONTENT_REVISION,
} from "@corvane/client-sdk/todayHome/localInsights.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parsedBy } from "@corvane/client-sdk/validation/schemas.ts";
import { isRecord, isString, isUuid, parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { DesktopDigitalCompanionService } from "../digitalCompanion/service.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";

/**
 * openScope checks all four ids as UUIDs before a scope reaches the store.
 */
export interface InsightScope {
  readonly tenantId: string;
  readonly actorId: string;
  readonly workspaceId: string;
  readonly sessionId: string;
}

/** One connection to the insights of a conversation in one language; close it in every case. */
export interface InsightRecords extends Disposable {
  /** What each stored batch was made from, by the sequence of its answer. */
  sourceHashes(): ReadonlyMap<number, string>;
  /**
   * The batch as JSON text, or undefined if this answer has none.
   */
  read(throughSequence: number): string | undefined;
  /** Newest answer first. */
  readAll(): readonly string[];
  save(batches: readonly StoredInsights[], keepExisting?: boolean): void;
}

export interface StoredInsights {
  readonly sourceHash: string;
  readonly batch: TodayInsightBatch;
}

export interface InsightStore {
  open(scope: InsightScope, locale: Locale): Promise<InsightRecords>;
  /** The file of an earlier release, if there is one. */
  readOlderFile(scope: InsightScope, locale: Locale): Promise<string | undefined>;
}

export interface InsightPorts {
  readonly identity: Pick<DesktopAuthService, "authorizeAgentWorkspace">;
  readonly companion: () => Promise<Pick<DesktopDigitalCompanionService, "todayInsightHistory">>;
  readonly store: InsightStore;
  readonly now?: () => number;
}

/** How long the host's event loop may be held at once. */
const SLICE_MS = 8;
/**
 * A message time before this counts as missing.
 */
const YEAR_2000 = Date.UTC(2000, 0);

const noAnswer = () => new Error("TODAY_INSIGHT_NO_ANSWER");

/** Lets everything else go on whenever a slice of time is used up. */
function createBreather() {
  // Set again after each pause, so time spent on other work does not count against the next slice.
  let start = performance.now();
  return async () => {
    if (performance.now() - start < SLICE_MS) return;
    // Waiting for setImmediate lets pending I/O run; an already resolved promise would not give up
    // the event loop.
    await nextTurn();
    start = performance.now();
  };
}

/**
 * Returns a list of none or one, so that flatMap drops what is no message.
 */
function toMessage(entry: StructuredHistoryEntry): TodayInsightMessage[] {
  if (entry.kind !== "user-message" && entry.kind !== "agent-message") return [];
  const isAnswer = entry.kind === "agent-message";
  // An agent message without a phase counts as an answer; only a phase other than "final_answer"
  // rules it out.
  if (isAnswer && entry.messagePhase !== undefined && entry.messagePhase !== "final_answer") return [];
  const { sequence, text, at } = entry;
  return text.trim() === "" ? [] : [present({ sequence, role: isAnswer ? "ASSISTANT" : "USER", text, at })];
}

/**
 * Covers the whole turn and the content revision, so an edited question, an edited answer or a new
 * revision all make the batch outdated. Field names and their order count too: changing the shape
 * of a message renews every batch.
 */
const sourceHash = (turn: readonly TodayInsightMessage[]) =>
  hash("sha256", JSON.stringify([LOCAL_TODAY_INSIGHT_CONTENT_REVISION, turn]));

const parseBatch = (text: string) => parseTodayInsightBatch(parseJson(text));

/** The points of the conversation with the companion; they are made on this computer and never leave it. */
export function createDesktopTodayInsightsService({
  identity,
  companion,
  store,
  now = Date.now,
}: InsightPorts) {
  async function openScope(workspaceId: string, sessionId: string) {
    // Tenant and actor come from the authorisation, not from the caller, so a caller cannot name
    // another member's records.
    const { tenantId, actorId } = await identity.authorizeAgentWorkspace(workspaceId);
    const scope: InsightScope = { tenantId, actorId, workspaceId, sessionId };
    if (!Object.values(scope).every(isUuid)) throw new Error("TODAY_INSIGHT_SCOPE_INVALID");
    const history = await (await companion()).todayInsightHistory(workspaceId, sessionId);
    return { scope, messages: selectTodayInsightMessages(history.flatMap(toMessage)) };
  }

  function createInsights(
    { sessionId }: InsightScope,
    locale: Locale,
    turn: readonly TodayInsightMessage[],
  ): TodayInsightBatch {
    // NaN fails the comparison below, so a missing time falls back to the clock, as 0 does. An
    // answer of 1 May 2026 keeps its own time, and making its batch again gives the same date.
    const at = turn.at(-1)?.at ?? Number.NaN;
    const generatedAt = new Date(at >= YEAR_2000 ? at : now()).toISOString();
    return createLocalTodayInsightBatch(sessionId, locale, turn, generatedAt);
  }

  async function importOlderFile(records: InsightRecords, scope: InsightScope, locale: Locale) {
    const file = parseJson((await store.readOlderFile(scope, locale)) ?? "");
    // A missing or unreadable file ends the import quietly, and the caller goes on with what is
    // stored.
    if (!isRecord(file) || file["version"] !== 1) return;
    const batch = tryParse(parsedBy(parseTodayInsightBatch), file["batch"]);
    // Also covers a batch that did not parse: its sessionId is then undefined and differs from the
    // scope's.
    if (batch?.sessionId !== scope.sessionId || batch.locale !== locale) return;
    const hashed = file["sourceHash"];
    // The import runs on every call. keepExisting is set so that the old batch does not replace
    // one already stored for the same answer.
    records.save([{ batch, sourceHash: isString(hashed) ? hashed : "" }], true);
  }

  return {
    async latest(
      workspaceId: string,
      sessionId: string,
      locale: Locale,
    ): Promise<readonly TodayInsightBatch[]> {
      const { scope, messages } = await openScope(workspaceId, sessionId);
      // `using` closes the records on every way out, also when a later step throws.
      using records = await store.open(scope, locale);
      await importOlderFile(records, scope, locale);
      const breathe = createBreather();
      // Read after the import, so that an imported batch with a matching hash is not made again.
      const known = records.sourceHashes();
      let made: StoredInsights[] = [];
      const saveMade = () => {
        if (made.length > 0) records.save(made);
        made = [];
      };
      for (const [at, { role, sequence }] of messages.entries()) {
        if (role !== "ASSISTANT") continue;
        // The end is exclusive, so at + 1 lets the turn end with this answer.
        const turn = selectTodayInsightTurn(messages, at + 1);
        const hashed = sourceHash(turn);
        if (known.get(sequence) !== hashed)
          made.push({ sourceHash: hashed, batch: createInsights(scope, locale, turn) });
        // Saving in groups limits what is held in memory: 250 new batches are saved as 100, 100
        // and 50. If a later step fails, the saved groups need not be made again.
        if (made.length === 100) saveMade();
        await breathe();
      }
      // Saves the last, smaller group; readAll below would otherwise miss it.
      saveMade();
      const batches: TodayInsightBatch[] = [];
      // Returns everything stored, also a batch whose answer is no longer in the history.
      for (const text of records.readAll()) {
        batches.push(parseBatch(text));
        await breathe();
      }
      return batches;
    },

    async generate(workspaceId: string, sessionId: string, locale: Locale): Promise<TodayInsightBatch> {
      const { scope, messages } = await openScope(workspaceId, sessionId);
      // Checked before the store is opened: while a question is the last message, there is no
      // answer to work on.
      if (messages.at(-1)?.role !== "ASSISTANT") throw noAnswer();
      using records = await store.open(scope, locale);
      await importOlderFile(records, scope, locale);
      const turn = selectTodayInsightTurn(messages);
      const answer = turn.at(-1);
      if (answer?.role !== "ASSISTANT") throw noAnswer();
      const hashed = sourceHash(turn);
      if (records.sourceHashes().get(answer.sequence) === hashed) {
        const stored = parseBatch(records.read(answer.sequence) ?? "");
        // A stored batch with another status is made again even though its hash matches.
        if (stored.status === "GENERATED") return stored;
      }
      const batch = createInsights(scope, locale, turn);
      // Saved without keepExisting, as this batch must replace an outdated one.
      records.save([{ sourceHash: hashed, batch }]);
      return batch;
    },
  };
}

export type DesktopTodayInsightsService = ReturnType<typeof createDesktopTodayInsightsService>;
