import { isWorkbenchOwnerScope, type WorkbenchOwnerScope } from "@corvane/client-sdk/sessionScope.ts";
import {
  IDENTIFIER_PATTERN,
  isRecord,
  isUuid,
  isUuidShaped,
  type ValueRecord,
} from "@corvane/client-sdk/values.ts";
import {
  isGeneratedTaskTitleConversationalReply,
  isGeneratedTaskTitleMetaInstruction,
  provisionalWorkbenchSessionTitle,
} from "@corvane/client-sdk/workbench/titles.ts";
import type { StructuredHistoryEntry } from "../../../shared/workbench/history.ts";
import { workbenchMcpIds } from "../../../shared/workbench/mcpIds.ts";
import { workbenchReasoningEfforts } from "../../../shared/workbench/models.ts";
import {
  SESSION_SCHEMA_VERSION,
  workbenchApprovalPolicies,
  workbenchDirectoryBindings,
  workbenchExecutionLocations,
  workbenchExperiences,
  workbenchProtocolSources,
  workbenchRunModes,
  workbenchSessionStates,
  workbenchTitleStatuses,
  type StoredWorkbenchSession,
  type WorkbenchProjectLink,
  type WorkbenchQueuedMessage,
  type WorkbenchSessionContext,
} from "../../../shared/workbench/sessions.ts";
import { parseStoredAttachments } from "./attachments.ts";
import { parseStoredContextUsage, parseStoredModel } from "./contextUsage.ts";
import { parseStructuredHistoryEntry } from "./historyEntries.ts";
import { migrateLegacyHistory } from "./legacyHistory.ts";
import { parseOutputSnapshot } from "./outputSnapshot.ts";
import {
  boolean,
  boundedString,
  invalidSession,
  list,
  matching,
  oneOf,
  optional,
  present,
  record,
  timestamp,
  unique,
} from "./storedValues.ts";

const identifier = (value: unknown) => matching(value, IDENTIFIER_PATTERN);
const directory = (value: unknown) => boundedString(value, 4096);
const bookmark = (value: unknown) => boundedString(value, 65_536);

function parseOwner(value: unknown, workspaceId: string): WorkbenchOwnerScope {
  if (!isWorkbenchOwnerScope(value) || value.workspaceId !== workspaceId) return invalidSession();
  const { tenantId, actorId } = value;
  return { tenantId, workspaceId, actorId };
}

function parseProjectLink(value: unknown): WorkbenchProjectLink {
  const link = record(value);
  return {
    directory: directory(link["directory"]),
    directoryBookmark: bookmark(link["directoryBookmark"]),
  };
}

function parseSessionContext(value: unknown): WorkbenchSessionContext | null {
  if (value === null) return null;
  const context = record(value);
  const { projectPath } = context;
  if (projectPath !== null && directory(projectPath).trim() === "") invalidSession();
  return {
    projectPath: projectPath as string | null,
    executionLocation: oneOf(context["executionLocation"], workbenchExecutionLocations),
    mode: oneOf(context["mode"], workbenchRunModes),
    dedicated: boolean(context["dedicated"]),
  };
}

function parseQueuedMessage(value: unknown): WorkbenchQueuedMessage {
  const message = record(value);
  const { id } = message;
  const prompt = boundedString(message["prompt"]).trim();
  const attachments = optional(message["attachments"], parseStoredAttachments);
  if (prompt === "" && !attachments?.length) invalidSession();
  return present({
    id: isUuid(id) ? id : invalidSession(),
    prompt,
    attachments,
    createdAt: timestamp(message["createdAt"]),
  });
}

/** The title; where a model gave an answer in place of one, the user's own words take its place. */
function parseTitle(
  session: ValueRecord,
  prompt: string,
): Pick<StoredWorkbenchSession, "title" | "titleStatus"> {
  const title = optional(session["title"], (given) => boundedString(given).trim() || invalidSession());
  const titleStatus = optional(session["titleStatus"], (given) => oneOf(given, workbenchTitleStatuses));
  const isNoTitle =
    title !== undefined &&
    titleStatus === "generated" &&
    (isGeneratedTaskTitleMetaInstruction(title, prompt) ||
      isGeneratedTaskTitleConversationalReply(title, prompt));
  return isNoTitle
    ? { title: provisionalWorkbenchSessionTitle(prompt), titleStatus: "fallback" }
    : { title, titleStatus };
}

/** All that a conversation holds beside its history and outputs. */
function parseMetadata(session: ValueRecord) {
  const id = identifier(session["id"]);
  const workspaceId = identifier(session["workspaceId"]);
  const prompt = boundedString(session["prompt"]);
  const settings = {
    workspaceId,
    ownerScope: optional(session["ownerScope"], (owner) => parseOwner(owner, workspaceId)),
    experience: optional(session["experience"], (given) => oneOf(given, workbenchExperiences)),
    directory: directory(session["directory"]),
    directoryBookmark: bookmark(session["directoryBookmark"]),
    directoryBinding: oneOf(session["directoryBinding"] ?? "project", workbenchDirectoryBindings),
    projectLink: optional(session["projectLink"], parseProjectLink),
    ...parseTitle(session, prompt),
    prompt,
    desensitizationEnabled: optional(session["desensitizationEnabled"], boolean),
    promptAttachments: optional(session["promptAttachments"], parseStoredAttachments),
    queuedMessages: optional(session["queuedMessages"], (given) =>
      unique(list(given).map(parseQueuedMessage)),
    ),
    goalObjective: optional(session["goalObjective"], (given) => boundedString(given)),
    mode: optional(session["mode"], (given) => oneOf(given, workbenchRunModes)),
    approvalPolicy: oneOf(session["approvalPolicy"] ?? "on-request", workbenchApprovalPolicies),
    model: optional(session["model"], parseStoredModel),
    reasoningEffort: optional(session["reasoningEffort"], (given) => oneOf(given, workbenchReasoningEfforts)),
  };
  const progress = {
    state: oneOf(session["state"], workbenchSessionStates),
    createdAt: timestamp(session["createdAt"]),
    updatedAt: timestamp(session["updatedAt"]),
  };
  const agenticSessionId = optional(session["agenticSessionId"], (given) =>
    matching(given, /^[A-Za-z0-9_-]{1,128}$/),
  );
  // Its failure has a code of its own, which what comes below doesn't hide.
  const mcpServerIds = workbenchMcpIds(session["mcpServerIds"]);
  return {
    id,
    legacyWorkerId: optional(session["legacyWorkerId"], (given) =>
      isUuidShaped(given) ? given : invalidSession(),
    ),
    sessionContext: optional(session["sessionContext"], parseSessionContext),
    agenticSessionId,
    mcpServerIds,
    executionLocation: oneOf(session["executionLocation"] ?? "local", workbenchExecutionLocations),
    cloudSynced: session["cloudSynced"] === true ? (true as const) : undefined,
    ...settings,
    contextUsage: optional(session["contextUsage"], parseStoredContextUsage),
    ...progress,
  };
}

/** A conversation beside what it was read from. */
export interface KnownWorkbenchSession {
  readonly session: StoredWorkbenchSession;
  readonly given: { readonly history: readonly unknown[]; readonly outputs?: unknown };
}

export interface WorkbenchSessionReading extends KnownWorkbenchSession {
  /** The positions in the history whose entries were read this time, in order. */
  readonly changes: readonly number[];
}

/**
 * Reads a conversation again after a change, at a cost that doesn't grow with its length.
 *
 * Entries are replaced and never changed in place. So an entry that is the very object that stood at
 * its position last time, before or after it was read, is taken over without a look into it; the
 * same holds for the outputs. A store keeps the last reading of each conversation that it writes to,
 * hands it in with the next save, and writes the entries of `changes`. After a load, `{ session,
 * given: session }` serves as the last reading. A store that adds something to what was read, such
 * as the question to an answer, keeps the reading with its own `session` in it.
 */
export function readStoredWorkbenchSession(
  value: unknown,
  last?: KnownWorkbenchSession,
): WorkbenchSessionReading {
  const members = record(value);
  const metadata = parseMetadata(members);
  const { schemaVersion, outputs } = members;
  if (isLegacyStoredWorkbenchSession(value)) {
    const history = migrateLegacyHistory(members["history"]);
    const session = present<StoredWorkbenchSession>({
      schemaVersion: SESSION_SCHEMA_VERSION,
      protocolSource: "legacy-stdio",
      ...metadata,
      history,
    });
    return { session, given: session, changes: [...history.keys()] };
  }
  if (schemaVersion !== SESSION_SCHEMA_VERSION) return invalidSession();
  const protocolSource = oneOf(members["protocolSource"], workbenchProtocolSources);
  const isKnown = last && (outputs === last.given.outputs || outputs === last.session.outputs);
  const given = { history: list(members["history"]), outputs };
  const { history, changes } = readHistory(given.history, last);
  const session = present<StoredWorkbenchSession>({
    schemaVersion,
    protocolSource,
    ...metadata,
    history,
    outputs: isKnown ? last.session.outputs : optional(outputs, parseOutputSnapshot),
  });
  return { session, given, changes };
}

function readHistory(
  given: readonly unknown[],
  last: KnownWorkbenchSession | undefined,
): { readonly history: readonly StructuredHistoryEntry[]; readonly changes: readonly number[] } {
  const before = last?.given.history ?? [];
  const known = last?.session.history ?? [];
  const history = known.slice(0, given.length);
  const changes: number[] = [];
  for (let index = 0; index < given.length; index += 1) {
    const entry = given[index];
    if (index < known.length && (entry === before[index] || entry === known[index])) continue;
    history[index] = parseStructuredHistoryEntry(entry);
    changes.push(index);
  }
  return { history, changes };
}

/** Reads a conversation from outside: a file, the cloud, another service. */
export const parseStoredWorkbenchSession = (value: unknown): StoredWorkbenchSession =>
  readStoredWorkbenchSession(value).session;

/** Whether this has the form from before there were schema versions. */
export const isLegacyStoredWorkbenchSession = (value: unknown): boolean =>
  isRecord(value) && !Object.hasOwn(value, "schemaVersion");
