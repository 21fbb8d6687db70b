import { setImmediate as nextRound } from "node:timers/promises";
import {
  CLOUD_ASSISTANT_ORIGIN,
  type CloudHistoryPage,
  type CloudSessionRecord,
  type CloudTranscriptEntry,
} from "@corvane/client-sdk/cloud/sessionRecords.ts";
import {
  CLOUD_CONTEXT_MARKER,
  CLOUD_ORCHESTRATION_MARKER,
  cloudHistoryFromTranscript,
  cloudTranscriptFromHistory,
  hasTranscriptMarker,
  isDedicatedWorkbenchOrchestrationTranscript,
} from "@corvane/client-sdk/cloud/transcript.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parsedBy } from "@corvane/client-sdk/validation/schemas.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { attachWorkbenchClarificationContexts } from "@corvane/client-sdk/workbench/clarifications.ts";
import {
  CLOUD_WORKBENCH_BOOKMARK_PREFIX,
  cloudWorkbenchSessionDirectory,
} from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchHistoryPage } from "@corvane/client-sdk/workbench/historyPages.ts";
import { isPlatformCopyPath, platformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import type { WorkbenchOutputFile, WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import {
  SESSION_SCHEMA_VERSION,
  type StoredWorkbenchSession,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { parseStoredContextUsage } from "../../workbench/sessions/contextUsage.ts";
import { parseStructuredHistoryEntry } from "../../workbench/sessions/historyEntries.ts";
import { parseSessionContext } from "../../workbench/sessions/workbenchSession.ts";

const SLICE_ENTRIES = 25;
const SLICE_MS = 5;
const MAX_PROMPT_TITLE = 100;

const contextUsageSchema = parsedBy(parseStoredContextUsage);
const contextSchema = parsedBy(parseSessionContext);

/** A long conversation is converted between the host's other work. */
async function convertInSlices<From, To>(items: readonly From[], convert: (slice: From[]) => To[]) {
  const results: To[] = [];
  let pausedAt = performance.now();
  for (let start = 0; start < items.length; start += SLICE_ENTRIES) {
    results.push(...convert(items.slice(start, start + SLICE_ENTRIES)));
    if (performance.now() - pausedAt < SLICE_MS) continue;
    await nextRound();
    pausedAt = performance.now();
  }
  return results;
}

const toHistory = (entries: readonly CloudTranscriptEntry[]) =>
  convertInSlices(entries, (slice) => cloudHistoryFromTranscript(slice).map(parseStructuredHistoryEntry));

export async function sessionTranscript(session: StoredWorkbenchSession): Promise<CloudTranscriptEntry[]> {
  const transcript = await convertInSlices(session.history, cloudTranscriptFromHistory);
  transcript.sort((one, other) => one.sequence - other.sequence);
  if (session.sessionContext) {
    transcript.push({
      sequence: (transcript.at(-1)?.sequence ?? 0) + 1,
      at: Math.round(session.updatedAt),
      role: "EVENT",
      text: CLOUD_CONTEXT_MARKER + JSON.stringify(session.sessionContext),
    });
  }
  return transcript;
}

export const withoutOrchestrationEntries = (transcript: readonly CloudTranscriptEntry[]) =>
  transcript.filter((entry) => !hasTranscriptMarker(entry, CLOUD_ORCHESTRATION_MARKER));

/** What every write says about its record. */
export const describeSession = ({ title, prompt, state, createdAt, updatedAt }: StoredWorkbenchSession) => ({
  title: (title ?? prompt.slice(0, MAX_PROMPT_TITLE)).trim() || "Corvane",
  prompt,
  state,
  createdAt: Math.round(createdAt),
  updatedAt: Math.round(updatedAt),
});

/** A cloud record as a read-only session without its history. */
export function projectSummary(
  record: CloudSessionRecord,
  owner: WorkbenchOwnerScope,
): StoredWorkbenchSession {
  const { id, title, prompt, state, createdAt, updatedAt } = record;
  const contextUsage = tryParse(contextUsageSchema, record.contextUsage);
  const sessionContext = tryParse(contextSchema, record.context) ?? null;
  return present({
    schemaVersion: SESSION_SCHEMA_VERSION,
    protocolSource: "cloud-sandbox",
    remoteRecord: true,
    cloudSnapshotUpdatedAt: updatedAt,
    id,
    ownerScope: owner,
    workspaceId: owner.workspaceId,
    experience: "workbench",
    sessionContext,
    legacyWorkerId: record.legacyWorkerId ?? undefined,
    directory: cloudWorkbenchSessionDirectory(id),
    directoryBookmark: CLOUD_WORKBENCH_BOOKMARK_PREFIX + id,
    directoryBinding: "conversation",
    executionLocation: sessionContext?.executionLocation ?? "cloud",
    mode: sessionContext?.mode ?? "DEFAULT",
    mcpServerIds: [],
    // The cloud's assistant has nobody to ask, and the user's next message goes on in the same sandbox.
    approvalPolicy: record.origin === CLOUD_ASSISTANT_ORIGIN ? "never" : "on-request",
    contextUsage,
    model: contextUsage?.model,
    title,
    titleStatus: "generated",
    prompt,
    state,
    createdAt,
    updatedAt,
    history: [],
  });
}

export const withTranscript = async (
  summary: StoredWorkbenchSession,
  transcript: readonly CloudTranscriptEntry[],
): Promise<StoredWorkbenchSession> => ({
  ...summary,
  ...(isDedicatedWorkbenchOrchestrationTranscript(transcript) && { orchestrationRecord: true }),
  history: await toHistory(transcript),
});

/** Delivered files stay in the folder of the desktop that got them; any other reads their registered copies. */
export function withPlatformCopies(entry: StructuredHistoryEntry): StructuredHistoryEntry {
  if (entry.kind !== "agent-message" || !entry.attachments) return entry;
  const attachments = entry.attachments.map((file) =>
    file.sourceSha256 ? { ...file, path: platformCopyPath(file) } : file,
  );
  return { ...entry, attachments };
}

/** What the agent has delivered: the outputs for a desktop on which it hasn't worked. */
export function deliveredOutputs({
  history,
  updatedAt,
}: StoredWorkbenchSession): WorkbenchOutputSnapshot | undefined {
  const files = new Map<string, WorkbenchOutputFile>();
  for (const entry of history.map(withPlatformCopies)) {
    if (entry.kind !== "agent-message") continue;
    for (const { id, name, path = "" } of entry.attachments ?? [])
      if (isPlatformCopyPath(path))
        files.set(name, { id, path, change: "generated", updatedAt: Math.min(entry.at, updatedAt) });
  }
  if (files.size === 0) return undefined;
  const none = { subagents: [], processes: [], browsers: [], sources: [] };
  return {
    revision: 1,
    capturedAt: updatedAt,
    freshness: "reported",
    files: [...files.values()].reverse(),
    ...none,
  };
}

export async function projectHistoryPage(page: CloudHistoryPage): Promise<WorkbenchHistoryPage> {
  const entries = attachWorkbenchClarificationContexts(await toHistory(page.entries));
  return present({
    ...page,
    entries,
    squadContext: page.squadContext && (await toHistory(page.squadContext)),
    hasMoreAfter: page.hasMoreAfter ?? false,
    oldestSequence: entries[0]?.sequence,
    newestSequence: entries.at(-1)?.sequence,
  });
}
