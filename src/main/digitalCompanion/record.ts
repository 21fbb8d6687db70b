import {
  MEMORY_SUMMARY_LENGTH,
  memoryImportOriginSchema,
  parseDigitalCompanionMemory,
  type DigitalCompanionMemory,
  type MemoryImportOrigin,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  defaultMemoryKey,
  defaultReasonCode,
  memoryExpiry,
} from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import {
  companionMemoryKinds,
  companionMemoryScopes,
} from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import {
  parseTodayHomeCompletedSectionAction,
  parseTodayHomeMessageReference,
  type TodayHomeCompletedSectionAction,
  type TodayHomeMessageReference,
} from "@corvane/client-sdk/todayHome/messageReferences.ts";
import { parse, tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  compact,
  identifier,
  integer,
  line,
  list,
  mapped,
  parsedBy,
  sha256Hex,
  timestamp,
} from "@corvane/client-sdk/validation/schemas.ts";
import {
  hasControlCharacter,
  isPlainText,
  isRecord,
  present,
} from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import {
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT,
  DIGITAL_COMPANION_MEMORY_LIMIT,
  memoryImportReasons,
  type DigitalCompanionUpdate,
  type MemoryImportOutcome,
} from "../../shared/digitalCompanion/types.ts";
import { mapInTurns } from "./inTurns.ts";
import { normalizeUpdate } from "./profile.ts";

/** The companion of one member in one tenant, as this computer stores it; workspaces share it. */
export interface StoredDigitalCompanion extends DigitalCompanionUpdate {
  readonly schemaVersion: 2;
  readonly memoryLearningEnabled: boolean;
  /** The member has not finished setting it up yet. */
  readonly onboardingActivationPending?: boolean;
  readonly memories: readonly DigitalCompanionMemory[];
  readonly factCursor?: FactCursor;
  readonly memoryImportReceipts?: readonly MemoryImportReceipt[];
  /** Sessions by workspace: the chat window's, and the home page's. */
  readonly sessions: Readonly<Record<string, string>>;
  readonly homeSessions: Readonly<Record<string, string>>;
  /** By `<workspaceId>:<todoId>`. */
  readonly todoSessions: Readonly<Record<string, string>>;
  /** By `<sessionId>:<sequence>` of the message, as are the three maps below. */
  readonly messageReferences: Readonly<Record<string, TodayHomeMessageReference>>;
  readonly messageReferenceGroups: Readonly<Record<string, readonly TodayHomeMessageReference[]>>;
  readonly momentWorkLogins: Readonly<Record<string, string>>;
  readonly messagePageActions: Readonly<Record<string, TodayHomeCompletedSectionAction>>;
  /** Newest first. */
  readonly archivedSessionIds: readonly string[];
  /** The turns that need not be learned from any more. */
  readonly learnedTurns: readonly string[];
  readonly updatedAt: string;
}

/** What the control plane had when the workspace's facts were last synchronised. */
export interface FactCursor {
  readonly workspaceId: string;
  readonly version: number;
  readonly records: Readonly<Record<string, { readonly revision: string; readonly fingerprint: string }>>;
}

/** Lets a repeated import give the same answer without adding anything. */
export interface MemoryImportReceipt {
  readonly workspaceId: string;
  readonly binding: string;
  readonly authSessionId?: string;
  readonly expiresAt: number;
  readonly selection: string;
  readonly outcome: MemoryImportOutcome;
}

const STORE_INVALID = "DIGITAL_COMPANION_STORE_INVALID";
export const MAX_INACTIVE_COMPANION_MEMORIES = 200;
export const MAX_COMPANION_MEMORIES = DIGITAL_COMPANION_MEMORY_LIMIT + MAX_INACTIVE_COMPANION_MEMORIES;
export const MAX_LEARNED_TURNS = 2000;
export const MAX_ARCHIVED_SESSIONS = 500;
export const MAX_IMPORT_RECEIPTS = 20;
const MAX_MESSAGES = 500;

const invalid = () => new Error(STORE_INVALID);

const sessionId = z.lazy(() => z.string().check(z.regex(/^[A-Za-z0-9_-]{1,128}$/)));
const MESSAGE_KEY = /^[A-Za-z0-9_-]{1,128}:[1-9]\d{0,9}$/;
const TODO_KEY = /^[^:]+:[^:]+$/;

const sessionsSchema = z.lazy(() => z.record(identifier, sessionId));
const todoSessionsSchema = z.lazy(() =>
  z.record(
    z
      .string()
      .check(
        z.refine(
          (key) => TODO_KEY.test(key) && key.split(":").every((id) => identifier.safeParse(id).success),
        ),
      ),
    sessionId,
  ),
);

const digest = sha256Hex;
const cursorSchema = z.lazy(() =>
  z.looseObject({
    workspaceId: z.string(),
    version: z.int(),
    records: z.record(z.string(), z.looseObject({ revision: digest, fingerprint: digest })),
  }),
);

/** The entries that are still understood, newest last. */
function messageMap<Value>(value: unknown, read: Schema<Value>): Readonly<Record<string, Value>> {
  if (!isRecord(value)) return {};
  const entries = Object.entries(value).flatMap(([key, item]): [string, Value][] => {
    const parsed = MESSAGE_KEY.test(key) ? tryParse(read, item) : undefined;
    return parsed === undefined ? [] : [[key, parsed]];
  });
  return Object.fromEntries(entries.slice(-MAX_MESSAGES));
}

const reference = parsedBy(parseTodayHomeMessageReference);
const referenceGroup = mapped(z.array(z.unknown()), (items) => {
  const references = items.flatMap((item) => tryParse(reference, item) ?? []);
  return references.length > 0 ? references : undefined;
}) as Schema<readonly TodayHomeMessageReference[]>;
const sectionAction = parsedBy(parseTodayHomeCompletedSectionAction);
const loginSession = z.lazy(() =>
  boundedString(512, 1).check(z.refine((value) => !hasControlCharacter(value))),
);

const importCount = () => integer(0, DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT);
const candidateSchema = z.lazy(() =>
  z.pipe(
    z.transform((value: unknown) => {
      if (!isRecord(value) || value["status"] !== "blocked") return value;
      const { summary: _summary, content: _content, duplicateMemoryId: _id, ...shown } = value;
      return shown;
    }),
    compact(
      z.object({
        index: integer(1),
        kind: z.enum(companionMemoryKinds),
        scope: z.enum(companionMemoryScopes),
        status: z.enum(["imported", "duplicate", "blocked", "capacity", "excluded"]),
        reason: z.optional(z.enum(memoryImportReasons)),
        summary: z.optional(boundedString(MEMORY_SUMMARY_LENGTH)),
        content: z.optional(boundedString(1000, 4)),
        duplicateMemoryId: z.optional(line(128)),
      }),
    ),
  ),
);

const receiptSchema = z.lazy(() =>
  compact(
    z.object({
      workspaceId: identifier,
      binding: boundedString(160),
      authSessionId: z.optional(boundedString(300)),
      expiresAt: z.number(),
      selection: boundedString(800),
      outcome: z
        .looseObject({
          importId: identifier,
          fileName: line(300),
          totalCount: importCount(),
          importedCount: importCount(),
          duplicateCount: importCount(),
          blockedCount: importCount(),
          capacitySkippedCount: importCount(),
          excludedCount: importCount(),
          candidates: list(candidateSchema, DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT),
        })
        .check(
          z.refine(
            (outcome) =>
              outcome.totalCount ===
                outcome.importedCount +
                  outcome.duplicateCount +
                  outcome.blockedCount +
                  outcome.capacitySkippedCount +
                  outcome.excludedCount &&
              outcome.candidates.length === outcome.totalCount &&
              outcome.candidates.every(({ index }, position) => index === position + 1),
          ),
        ),
    }),
  ),
) as unknown as Schema<MemoryImportReceipt>;

export const parseMemoryImportOrigin = (value: unknown): MemoryImportOrigin =>
  parse(memoryImportOriginSchema, value, STORE_INVALID);

export const parseMemoryImportReceipts = (value: unknown): readonly MemoryImportReceipt[] =>
  parse(list(receiptSchema, MAX_IMPORT_RECEIPTS), value, STORE_INVALID);

const firstMemorySchema = z.lazy(() =>
  z.object({
    id: line(128),
    kind: z.enum(companionMemoryKinds),
    summary: line(MEMORY_SUMMARY_LENGTH),
    content: boundedString(1000).check(z.refine(isPlainText)),
    learnedAt: timestamp,
    sourceSessionId: line(128),
    sourceSequence: integer(1),
  }),
);

/** Facts of the first format, which knew neither lifetimes nor topics. */
function readFirstMemory(value: unknown, updatedAt: string): DigitalCompanionMemory {
  const memory = parse(firstMemorySchema, value, STORE_INVALID);
  return {
    ...memory,
    status: "active",
    scope: "account",
    memoryKey: defaultMemoryKey(memory.kind, memory.content),
    confidence: 0.9,
    reasonCode: defaultReasonCode(memory.kind),
    source: "model",
    pinned: false,
    updatedAt,
    lastConfirmedAt: updatedAt,
    recallCount: 0,
    expiresAt: memoryExpiry(memory.kind, new Date(updatedAt)),
  };
}

export const parseMemory = (
  value: unknown,
  updatedAt: string,
  schemaVersion: 1 | 2,
): DigitalCompanionMemory =>
  schemaVersion === 1 ? readFirstMemory(value, updatedAt) : parseDigitalCompanionMemory(value);

const frameSchema = z.lazy(() =>
  z.object({
    schemaVersion: z.literal([1, 2]),
    enabled: z.boolean(),
    memoryLearningEnabled: z.unknown(),
    onboardingActivationPending: z.optional(z.boolean()),
    memories: list(z.unknown(), MAX_COMPANION_MEMORIES),
    learnedTurns: list(boundedString(300), MAX_LEARNED_TURNS),
    sessions: sessionsSchema,
    homeSessions: z._default(sessionsSchema, {}),
    todoSessions: z._default(todoSessionsSchema, {}),
    archivedSessionIds: z._default(list(identifier, MAX_ARCHIVED_SESSIONS), []),
    updatedAt: timestamp,
  }),
);

function readFrame(value: unknown) {
  if (!isRecord(value)) throw invalid();
  const frame = parse(frameSchema, value, STORE_INVALID);
  if (frame.schemaVersion === 2 && typeof frame.memoryLearningEnabled !== "boolean") throw invalid();
  return { value, frame, profile: normalizeUpdate(value) };
}

function withMemories(
  { value, frame, profile }: ReturnType<typeof readFrame>,
  memories: readonly DigitalCompanionMemory[],
): StoredDigitalCompanion {
  const receipts = value["memoryImportReceipts"];
  return present({
    schemaVersion: 2,
    ...profile,
    memoryLearningEnabled: frame.schemaVersion === 1 || frame.memoryLearningEnabled === true,
    onboardingActivationPending: frame.onboardingActivationPending,
    memories,
    // It only saves a download.
    factCursor: tryParse(cursorSchema, value["factCursor"]),
    memoryImportReceipts: receipts === undefined ? undefined : parseMemoryImportReceipts(receipts),
    sessions: frame.sessions,
    homeSessions: frame.homeSessions,
    todoSessions: frame.todoSessions,
    messageReferences: messageMap(value["messageReferences"], reference),
    messageReferenceGroups: messageMap(value["messageReferenceGroups"], referenceGroup),
    momentWorkLogins: messageMap(value["momentWorkLogins"], loginSession),
    messagePageActions: messageMap(value["messagePageActions"], sectionAction),
    archivedSessionIds: [...new Set(frame.archivedSessionIds)],
    learnedTurns: frame.learnedTurns,
    updatedAt: frame.updatedAt,
  }) as StoredDigitalCompanion;
}

/** Reads a record of either format; a field that breaks the format fails the whole. */
export async function parseStoredDigitalCompanion(value: unknown): Promise<StoredDigitalCompanion> {
  const parts = readFrame(value);
  const { memories, updatedAt, schemaVersion } = parts.frame;
  return withMemories(
    parts,
    await mapInTurns(memories, (memory) => parseMemory(memory, updatedAt, schemaVersion)),
  );
}

/** Facts that the control plane has never seen belong to the workspace in which they are first read. */
export function bindCompanionMemoriesToWorkspace(
  record: StoredDigitalCompanion,
  workspaceId: string,
): StoredDigitalCompanion {
  if (record.factCursor || record.memories.every(({ scope }) => scope !== "account")) return record;
  const memories = record.memories.map((memory): DigitalCompanionMemory =>
    memory.scope === "account" ? { ...memory, scope: "workspace", workspaceId } : memory,
  );
  return { ...record, memories };
}
