import { present } from "@corvane/client-sdk/validation/values.ts";
import { attachWorkbenchClarificationContexts } from "@corvane/client-sdk/workbench/clarifications.ts";
import { isWorkbenchSteeringMessageId } from "@corvane/client-sdk/workbench/messageIds.ts";
import { workbenchSquadHistoryContext } from "@corvane/client-sdk/workbench/squads.ts";
import type {
  StructuredHistoryEntry,
  ToolEntry,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { requireSessionId } from "../engine/validation.ts";
import { mergeHistoryEntries, nonEmpty } from "../records/history.ts";
import type { LiveSession, SessionHead } from "../records/liveSession.ts";
import {
  historyPageFromEntries,
  validateWorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPaging.ts";

type History = readonly StructuredHistoryEntry[];

export async function history(engine: WorkbenchEngine, sessionId: string): Promise<History> {
  const session = await engine.records.require(sessionId);
  if (!engine.active.has(sessionId)) await reconcileDelegatedToolPreviews(engine, session);
  return restoreAttachmentSources(engine, session.head, session.snapshot().history);
}

export async function historyPage(
  engine: WorkbenchEngine,
  sessionId: string,
  request: WorkbenchHistoryPageRequest = {},
): Promise<WorkbenchHistoryPage> {
  requireSessionId(sessionId);
  validateWorkbenchHistoryPageRequest(request);
  const summary = await engine.records.requireSummary(sessionId);
  const page = await readHistoryPage(engine, sessionId, request);
  return { ...page, entries: await restoreAttachmentSources(engine, summary, page.entries) };
}

/** The store lags behind a running turn, so what this process holds is laid over its pages. */
export async function readHistoryPage(
  engine: WorkbenchEngine,
  sessionId: string,
  request: WorkbenchHistoryPageRequest,
): Promise<WorkbenchHistoryPage> {
  const { sessions, records } = engine;
  if (!sessions.historyPage)
    return historyPageFromEntries((await records.require(sessionId)).snapshot().history, request);
  const hasCursor = (request.beforeSequence ?? request.afterSequence ?? request.aroundSequence) !== undefined;
  const cached = records.cached(sessionId);
  if (cached && !hasCursor && !request.includeNavigation)
    return newestPage(cached.history, request, cached.history.length);

  const stored = await sessions.historyPage(sessionId, request);
  const held = records.cached(sessionId);
  if (!held) return stored;
  const newestStored = stored.newestSequence ?? request.afterSequence ?? 0;
  if (hasCursor)
    return { ...stored, hasMoreAfter: stored.hasMoreAfter || held.nextSequence - 1 > newestStored };
  const unsaved =
    held.history.length - 1 - held.history.findLastIndex(({ sequence }) => sequence <= newestStored);
  const page = newestPage(held.history, request, stored.total + unsaved, stored.entries);
  const turn = held.history.slice(Math.max(held.history.findLastIndex(beginsTurn), 0));
  const squadContext = workbenchSquadHistoryContext(mergeHistoryEntries(stored.squadContext ?? [], turn));
  return present({
    ...stored,
    ...page,
    squadContext: request.includeNavigation ? nonEmpty(squadContext) : undefined,
  });
}

const beginsTurn = (entry: StructuredHistoryEntry) =>
  entry.kind === "user-message" && !isWorkbenchSteeringMessageId(entry.messageId);

/** Looks only at the end of the held history, however long it is. */
function newestPage(
  held: History,
  request: WorkbenchHistoryPageRequest,
  total: number,
  stored: History = [],
): WorkbenchHistoryPage {
  const limit = validateWorkbenchHistoryPageRequest(request);
  const start = Math.max(
    held.findLastIndex(({ kind }, index) => index <= held.length - limit && kind === "user-message"),
    0,
  );
  const tail = attachWorkbenchClarificationContexts(mergeHistoryEntries(stored, held.slice(start)));
  const page = historyPageFromEntries(tail, { limit, completeTurns: request.completeTurns });
  return { ...page, total, hasMoreBefore: page.entries.length < total, hasMoreAfter: false };
}

const lacksSource = ({ path, sourcePath }: WorkbenchMessageAttachment) =>
  path !== undefined && sourcePath === undefined;

/** Adds to delivered files where they were copied from. Nothing is stored. */
async function restoreAttachmentSources(
  engine: WorkbenchEngine,
  session: SessionHead,
  entries: History,
): Promise<History> {
  const port = engine.ports.resourcePort;
  if (session.remoteRecord || !port) return entries;
  const restore = async (attachment: WorkbenchMessageAttachment) => {
    if (attachment.path === undefined || !lacksSource(attachment)) return attachment;
    const sourcePath = await port
      .resolveAttachmentSourcePath(session.directory, session.directoryBookmark, attachment.path)
      .catch(() => undefined);
    return sourcePath ? { ...attachment, sourcePath } : attachment;
  };
  const restored = [...entries];
  const pending: Promise<unknown>[] = [];
  entries.forEach((entry, index) => {
    if (entry.kind !== "agent-message" || !entry.attachments?.some(lacksSource)) return;
    pending.push(
      Promise.all(entry.attachments.map(restore)).then(
        (attachments) => (restored[index] = { ...entry, attachments }),
      ),
    );
  });
  await Promise.all(pending);
  return restored;
}

/** Copies the image previews of delegated agents into the session's folder. */
async function reconcileDelegatedToolPreviews(engine: WorkbenchEngine, session: LiveSession): Promise<void> {
  const port = engine.ports.resourcePort;
  if (!port) return;
  const { head, historyRevision } = session;
  const entries: ToolEntry[] = [];
  for (const entry of session.snapshot().history) {
    if (entry.kind !== "tool" || entry.actor?.type !== "AGENT") continue;
    const toolCall = await port.mirrorDelegatedToolPreviews(
      head.directory,
      head.directoryBookmark,
      entry.toolCall,
    );
    if (toolCall !== entry.toolCall) entries.push({ ...entry, toolCall });
  }
  if (entries.length === 0) return;
  await engine.records.mutate(head, (latest) =>
    latest === session && latest.historyRevision === historyRevision ? { entries } : undefined,
  );
}
