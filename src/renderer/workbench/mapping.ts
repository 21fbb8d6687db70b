/** The host's records as screens see them. Also used by other surfaces that show workbench sessions. */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { AgenticCliDetection, WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type {
  LocalWorkbenchSession,
  WorkbenchDetection,
  WorkbenchPermission,
} from "@corvane/product-ui/workbench/types.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";

/**
 * A shallow copy of the named keys: the values are shared with the source, and keys that are not
 * named do not reach the result.
 */
const pick = <Source extends object, Key extends keyof Source>(source: Source, ...keys: Key[]) =>
  present(Object.fromEntries(keys.map((key) => [key, source[key]]))) as Pick<Source, Key>;

/**
 * The selection's `bookmark` is called `authorizationId` from here on; directoryRequest sends it
 * back to the host as `directoryBookmark`.
 */
export const toDirectory = (
  { path, bookmark }: DirectorySelection,
  binding: WorkbenchDirectory["binding"] = "project",
): WorkbenchDirectory => ({
  path,
  authorizationId: bookmark,
  binding,
});

/**
 * A null selection stays null. An omitted binding falls through to toDirectory's default,
 * "project".
 */
export const mapDirectory = (selection: DirectorySelection | null, binding?: WorkbenchDirectory["binding"]) =>
  selection && toDirectory(selection, binding);

export const directoryRequest = (workspaceId: string, { path, authorizationId }: WorkbenchDirectory) => ({
  workspaceId,
  directory: path,
  directoryBookmark: authorizationId,
});

/** Fills in the defaults that older records lack. */
export function mapWorkbenchSession(record: StoredWorkbenchSession): LocalWorkbenchSession {
  const { projectLink } = record;
  // Fields are listed by name, so one added to the stored record stays hidden from screens until
  // it is added here. The defaults use ??, which replaces null and undefined but keeps an empty
  // list. Queued messages are cloned deeply, whereas picked values are shared with the record.
  return present({
    ...pick(
      record,
      "id",
      "title",
      "titleStatus",
      "prompt",
      "desensitizationEnabled",
      "goalObjective",
      "model",
    ),
    ...pick(record, "reasoningEffort", "contextUsage", "state", "createdAt", "updatedAt"),
    sessionContext: record.sessionContext ?? null,
    mcpServerIds: record.mcpServerIds ?? [],
    executionLocation: record.executionLocation ?? "local",
    mode: record.mode ?? "DEFAULT",
    approvalPolicy: record.approvalPolicy ?? "on-request",
    queuedMessages: record.queuedMessages && structuredClone(record.queuedMessages),
    directory: toDirectory(
      { path: record.directory, bookmark: record.directoryBookmark },
      record.directoryBinding,
    ),
    projectDirectory:
      projectLink && toDirectory({ path: projectLink.directory, bookmark: projectLink.directoryBookmark }),
  });
}

/**
 * The payload fields for each kind of entry. `satisfies` makes a kind without a list a compile
 * error, but the field names are plain strings and a misspelt one goes unnoticed there. In a Map,
 * unlike a plain object, a kind such as "constructor" finds nothing inherited.
 */
const ENTRY_FIELDS = new Map<string, readonly string[]>(
  Object.entries({
    status: ["message", "actor"],
    error: ["message", "actor", "code"],
    "user-stopped": ["elapsedMillis"],
    "user-message": [
      "messageId",
      "clarificationContext",
      "attachments",
      "actor",
      "text",
      "userText",
      "routedTargets",
    ],
    "agent-message": ["messageId", "messagePhase", "attachments", "actor", "text"],
    thought: ["messageId", "actor", "text"],
    activity: ["activity", "actor"],
    plan: ["entries", "actor"],
    compaction: ["compaction"],
    runtime: ["event"],
    tool: ["toolCall", "actor"],
    "legacy-log": ["lineCount", "actor"],
  } satisfies Record<StructuredHistoryEntry["kind"], string[]>),
);

/** Keeps the fields of the entry's kind. Their values are shared: each has just crossed the bridge. */
export function mapHistoryEntry(entry: StructuredHistoryEntry): StructuredHistoryEntry {
  const fields = ENTRY_FIELDS.get(entry.kind);
  // The types do not hold at run time, so a kind without a list is refused here instead of being
  // shown with its content missing.
  if (!fields) throw new Error("WORKBENCH_HISTORY_INVALID");
  // The first three fields are common to all kinds. A "thought" can thus keep six: sequence, at,
  // kind, messageId, actor and text.
  const mapped = pick(entry, "sequence", "at", "kind", ...(fields as (keyof StructuredHistoryEntry)[]));
  // `fallback` is missing from the plan's list because it is carried over only when it is exactly
  // true; any other value is left out.
  return (
    entry.kind === "plan" && entry.fallback === true ? { ...mapped, fallback: true } : mapped
  ) as StructuredHistoryEntry;
}

/**
 * Copies one level only, so the mapped snapshot shares its nested values with the one passed in.
 */
export const mapOutputSnapshot = (snapshot: WorkbenchOutputSnapshot): WorkbenchOutputSnapshot =>
  pick(
    snapshot,
    "revision",
    "capturedAt",
    "freshness",
    "files",
    "processes",
    "browsers",
    "sources",
    "subagents",
  );

/**
 * The tool call is picked separately because `pick` works on one level; naming "toolCall" above
 * would pass on the whole nested object.
 */
export const mapPermission = (request: WorkbenchPermissionRequest): WorkbenchPermission => ({
  ...pick(request, "sessionId", "requestId", "options", "requestedAt", "actor", "card", "step"),
  toolCall: pick(request.toolCall, "id", "title", "kind", "name", "input"),
});

/**
 * A ready detection is narrowed to two fields. Any other kind is returned as the same object, with
 * all it carries.
 */
export const mapDetection = (detection: AgenticCliDetection): WorkbenchDetection =>
  detection.kind === "ready" ? pick(detection, "kind", "version") : detection;
