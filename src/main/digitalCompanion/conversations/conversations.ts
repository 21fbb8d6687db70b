/*
 * Offers the operations on a member's companion conversations: reading, paging, listing,
 * archiving, restoring, opening and starting anew. Sessions live in the workbench, while the
 * record only points to them by workspace or to-do. An operation resolves the scope first, then
 * takes the pointer or id, and reads the session through a scope check before it relies on it.
 * Edits of the record go through one helper that also publishes the new snapshot. A pointer is
 * dropped after a failed read only once a second read confirms that the session is gone.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type {
  CompanionConversationSummary,
  DigitalCompanionConversation,
} from "../../../shared/digitalCompanion/types.ts";
import type { DesktopWorkbench } from "../../workbench/desktopWorkbench.ts";
import { conversationFromSession } from "./conversationView.ts";
import type { CompanionFrame, CompanionLearning } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";
import { MAX_ARCHIVED_SESSIONS, type StoredDigitalCompanion } from "../record.ts";
import {
  embeddedCompanionSessionIds,
  isActiveCompanionSession,
  isCompanionSessionForScope,
  isMissingWorkbenchSession,
  requireCompanionSession,
  requireScopeIdentifier,
} from "./sessions.ts";

const SESSION_INVALID = "DIGITAL_COMPANION_SESSION_INVALID";
const SESSION_ACTIVE = "DIGITAL_COMPANION_SESSION_ACTIVE";
const PAGE_SIZE = 20;
const PREVIEW_LENGTH = 120;
const EMPTY: DigitalCompanionConversation = { history: [] };
const EMPTY_PAGE: DigitalCompanionConversation = { history: [], hasMoreBefore: false };

type Pointers = Readonly<Record<string, string>>;

/**
 * Builds a new object and leaves the given one alone, because an edit signals a change by
 * returning a different object.
 */
const without = (pointers: Pointers, key: string): Pointers =>
  Object.fromEntries(Object.entries(pointers).filter(([name]) => name !== key));

const isMessage = (entry: StructuredHistoryEntry) =>
  (entry.kind === "user-message" || entry.kind === "agent-message") && entry.text.trim() !== "";

function latestText(history: readonly StructuredHistoryEntry[]): string {
  // Searches from the end, so later entries of other kinds and blank messages are passed over.
  const latest = history.findLast(isMessage);
  // Whitespace is collapsed before the text is cut, so line breaks don't use up the 120
  // characters: "Done.\n\n  Next" counts as "Done. Next".
  return latest && "text" in latest
    ? previewText(latest.text.replace(/\s+/g, " ").trim(), PREVIEW_LENGTH)
    : "";
}

function companionConversationSummary(
  session: StoredWorkbenchSession,
  said: string,
  locale: Locale,
  archived: boolean,
): CompanionConversationSummary {
  const { id, title, prompt, promptAttachments = [], state, createdAt, updatedAt } = session;
  const { mode = "DEFAULT", approvalPolicy, model, mcpServerIds, reasoningEffort, contextUsage } = session;
  const { queuedMessages } = session;
  const files = promptAttachments
    .map(({ name }) => name)
    .join("、")
    .trim();
  // A function, so that a translator is made only when title, prompt and file names are all blank.
  const untitled = () => createTranslator(locale)("desktop.digitalCompanion.untitledConversation");
  // Blank strings fall through to the next choice: the title "  " with the prompt "Plan the trip"
  // is listed as "Plan the trip". The preview has no untitled wording to fall back on and may be
  // empty.
  return {
    id,
    archived,
    title: previewText(title?.trim() || prompt.trim() || files || untitled(), 80),
    preview: previewText(said || prompt.trim() || files, PREVIEW_LENGTH),
    prompt,
    mode,
    approvalPolicy,
    state,
    ...present({ queuedMessages, model, mcpServerIds, reasoningEffort, contextUsage }),
    createdAt,
    updatedAt,
  };
}

export function companionConversations(frame: CompanionFrame, learning: CompanionLearning | undefined) {
  const learnFrom = async (scope: CompanionScope, session: StoredWorkbenchSession) =>
    learning?.learnFrom(scope, session);

  /** What was said last in conversations that are listed without their history. */
  const lastSaid = new Map<string, { readonly updatedAt: number; readonly text: string }>();

  // The remembered text holds as long as the session's updatedAt stays the same. A newer session
  // is read again and replaces its entry, so there is at most one entry for each id.
  async function readLastSaid(
    workbench: DesktopWorkbench,
    { id, history, updatedAt }: StoredWorkbenchSession,
  ): Promise<string> {
    // A session that comes with its history needs neither the cache nor another read.
    if (history.length > 0) return latestText(history);
    const known = lastSaid.get(id);
    if (known?.updatedAt === updatedAt) return known.text;
    try {
      const text = latestText((await workbench.historyPage(id, { limit: PAGE_SIZE })).entries);
      // Stored only after the read succeeded, so a failed read is tried again at the next listing.
      // An empty text is remembered like any other.
      lastSaid.set(id, { updatedAt, text });
      return text;
    } catch {
      // One damaged conversation doesn't hide the others.
      return "";
    }
  }

  // A failure of getSession passes through unchanged, because isGone recognises a missing session
  // by its message. A session of another scope fails with a different code and is therefore not
  // taken for a missing one.
  async function readSession(scope: CompanionScope, sessionId: string) {
    const { workbench } = await frame.workbench();
    const session = requireCompanionSession(await workbench.getSession(sessionId), scope);
    return { workbench, session };
  }

  /** While another workspace is open, the conversations of this one can't be seen, and are still there. */
  async function isGone(scope: CompanionScope, sessionId: string, failure: unknown): Promise<boolean> {
    if (!isMissingWorkbenchSession(failure)) return false;
    const isOpen = async () => {
      const state = await frame.identity.localStatus();
      return state.authenticated && state.currentWorkspaceId === scope.workspaceId;
    };
    // Asked before and after the second read. If the member switches workspace in between, that
    // read can fail for the same reason as a missing session, and the pointer must survive.
    if (!(await isOpen())) return false;
    // Turns the outcome into a value: undefined when the session could be read after all, which
    // isn't an error and so doesn't count as missing.
    const again = await readSession(scope, sessionId).then(
      () => undefined,
      (cause: unknown) => cause,
    );
    return isMissingWorkbenchSession(again) && isOpen();
  }

  async function change(
    scope: CompanionScope,
    edit: (record: StoredDigitalCompanion) => StoredDigitalCompanion,
  ): Promise<void> {
    const record = await frame.mutate(scope, (current) => {
      // The edit gets the record as it is at the time of the change, not the one that the caller
      // loaded earlier. Conditions that matter have to be tested inside the edit.
      const next = edit(current);
      // Returning the same object means that nothing changed, and updatedAt keeps its value. The
      // snapshot is published in both cases.
      return next === current ? current : { ...next, updatedAt: frame.now().toISOString() };
    });
    frame.publish(frame.snapshot(scope, record));
  }

  // Drops the pointer only if it still names this session. One that was set to another
  // conversation during the awaits before stays.
  const forgetCurrent = (scope: CompanionScope, sessionId: string) =>
    change(scope, (record) =>
      record.sessions[scope.workspaceId] === sessionId
        ? { ...record, sessions: without(record.sessions, scope.workspaceId) }
        : record,
    );

  /** A conversation of the chat window: those of the home page are the page's. */
  async function requireStandalone(workspaceId: string, sessionId: string) {
    const scope = await frame.scope(workspaceId);
    requireScopeIdentifier(sessionId, SESSION_INVALID);
    const record = await frame.load(scope);
    if (embeddedCompanionSessionIds(record).has(sessionId))
      throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
    // The record is a reading from before any change. Callers use it for checks and for the view,
    // and edit the current one through change.
    return { scope, record };
  }

  return {
    /** That of the chat window. */
    async conversation(workspaceId: string): Promise<DigitalCompanionConversation> {
      const scope = await frame.scope(workspaceId);
      const record = await frame.load(scope);
      const sessionId = record.sessions[workspaceId];
      if (sessionId === undefined) return EMPTY;
      frame.knownSessions.set(sessionId, scope);
      try {
        const { workbench, session } = await readSession(scope, sessionId);
        // Awaited here, so the conversation is returned after learning has finished, unlike on the
        // home page.
        await learnFrom(scope, session);
        return conversationFromSession(session, record, await workbench.history(sessionId));
      } catch (failure) {
        if (!(await isGone(scope, sessionId, failure))) throw failure;
        await forgetCurrent(scope, sessionId);
        return EMPTY;
      }
    },

    async conversationPage(
      workspaceId: string,
      beforeSequence?: number,
      namedId?: string,
      todoId?: string,
    ): Promise<DigitalCompanionConversation> {
      // Leaving the cursor out asks for the first page. Given, it must be a whole number from 1
      // upwards: 0, 2.5 and NaN are refused before anything is loaded.
      if (beforeSequence !== undefined && (!Number.isSafeInteger(beforeSequence) || beforeSequence < 1))
        throw new Error("DIGITAL_COMPANION_HISTORY_CURSOR_INVALID");
      const scope = await frame.scope(workspaceId);
      // The home page doesn't wait for the member's memory.
      const record = (await frame.store.load(scope)) ?? (await frame.load(scope));
      for (const id of [namedId, todoId]) if (id !== undefined) requireScopeIdentifier(id, SESSION_INVALID);
      const pointers = todoId === undefined ? "homeSessions" : "todoSessions";
      const key = todoId === undefined ? workspaceId : `${workspaceId}:${todoId}`;
      // A named conversation wins over the stored pointer, which then stays as it is.
      const sessionId = namedId ?? record[pointers][key];
      if (sessionId === undefined) return EMPTY_PAGE;
      try {
        const { workbench, session } = await readSession(scope, sessionId);
        frame.knownSessions.set(sessionId, scope);
        // Asking for older entries doesn't start learning again. The page doesn't wait for the
        // result.
        if (beforeSequence === undefined) void learnFrom(scope, session);
        const request = { limit: PAGE_SIZE, ...(beforeSequence !== undefined && { beforeSequence }) };
        const { entries, hasMoreBefore } = await workbench.historyPage(sessionId, request);
        // The page gets the view without the server ids; the other fields are passed on.
        const { mcpServerIds: _, ...view } = conversationFromSession(session, record, entries);
        return { ...view, hasMoreBefore };
      } catch (failure) {
        if (!(await isGone(scope, sessionId, failure))) throw failure;
        // A named id didn't come from the pointer, so there is nothing to forget. Otherwise the
        // pointer is compared once more inside the edit, in case a new conversation has taken its
        // place.
        if (namedId === undefined)
          await change(scope, (current) =>
            current[pointers][key] === sessionId
              ? { ...current, [pointers]: without(current[pointers], key) }
              : current,
          );
        return EMPTY_PAGE;
      }
    },

    /** For the host's own insights. */
    async todayInsightHistory(
      workspaceId: string,
      sessionId: string,
    ): Promise<readonly StructuredHistoryEntry[]> {
      const scope = await frame.scope(workspaceId);
      requireScopeIdentifier(sessionId, SESSION_INVALID);
      // The session itself isn't needed; reading it makes sure that it belongs to this scope
      // before its history is handed out.
      const { workbench } = await readSession(scope, sessionId);
      return workbench.history(sessionId);
    },

    async listConversations(workspaceId: string): Promise<readonly CompanionConversationSummary[]> {
      const scope = await frame.scope(workspaceId);
      const record = await frame.load(scope);
      const { workbench } = await frame.workbench();
      const embedded = embeddedCompanionSessionIds(record);
      const archived = new Set(record.archivedSessionIds);
      const sessions = await workbench.listDigitalCompanionSessions(workspaceId);
      // The last texts are read side by side. A failed read gives an empty text instead of
      // rejecting, so it can't fail the whole list.
      const summaries = await Promise.all(
        sessions
          .filter((session) => isCompanionSessionForScope(session, scope) && !embedded.has(session.id))
          .map(async (session) => {
            const said = await readLastSaid(workbench, session);
            return companionConversationSummary(session, said, scope.locale, archived.has(session.id));
          }),
      );
      return summaries.sort((one, other) => other.updatedAt - one.updatedAt);
    },

    async archiveConversation(workspaceId: string, sessionId: string): Promise<void> {
      const { scope } = await requireStandalone(workspaceId, sessionId);
      const { session } = await readSession(scope, sessionId);
      // Checked before learning and before the edit, so a refused request leaves the record
      // untouched.
      if (isActiveCompanionSession(session)) throw new Error(SESSION_ACTIVE);
      await learnFrom(scope, session);
      await change(scope, (record) => {
        const { archivedSessionIds, sessions } = record;
        // A repeated request returns the same record, which avoids a duplicate id and a new
        // timestamp.
        if (archivedSessionIds.includes(sessionId)) return record;
        // The newest id goes first, so the cut at the limit drops those archived longest ago. The
        // pointer is removed in the same edit, so that an archived conversation doesn't remain the
        // current one.
        return {
          ...record,
          archivedSessionIds: [sessionId, ...archivedSessionIds].slice(0, MAX_ARCHIVED_SESSIONS),
          sessions: sessions[workspaceId] === sessionId ? without(sessions, workspaceId) : sessions,
        };
      });
    },

    async restoreConversation(workspaceId: string, sessionId: string): Promise<void> {
      const { scope } = await requireStandalone(workspaceId, sessionId);
      // Read for its checks alone: a missing or foreign session throws before the record changes.
      // Restoring doesn't make the conversation current.
      await readSession(scope, sessionId);
      await change(scope, (record) =>
        record.archivedSessionIds.includes(sessionId)
          ? { ...record, archivedSessionIds: record.archivedSessionIds.filter((id) => id !== sessionId) }
          : record,
      );
    },

    async openConversation(workspaceId: string, sessionId: string): Promise<DigitalCompanionConversation> {
      const { scope, record } = await requireStandalone(workspaceId, sessionId);
      if (record.archivedSessionIds.includes(sessionId))
        throw new Error("DIGITAL_COMPANION_SESSION_ARCHIVED");
      const currentId = record.sessions[workspaceId];
      // An active conversation can't be swapped for another, though opening the current one again
      // is allowed. If the current one can't be read, it doesn't stand in the way.
      if (currentId !== undefined && currentId !== sessionId) {
        const current = await readSession(scope, currentId).catch(() => undefined);
        if (current && isActiveCompanionSession(current.session)) throw new Error(SESSION_ACTIVE);
      }
      const { workbench, session } = await readSession(scope, sessionId);
      frame.knownSessions.set(sessionId, scope);
      // The pointer moves only after the target was read and checked, so a failure above leaves
      // the former conversation current.
      await change(scope, (current) => ({
        ...current,
        sessions: { ...current.sessions, [workspaceId]: sessionId },
      }));
      return conversationFromSession(session, record, await workbench.history(sessionId));
    },

    // No session is created here. Only the pointer is removed, and the old conversation stays in
    // the list.
    async newConversation(workspaceId: string): Promise<DigitalCompanionConversation> {
      const scope = await frame.scope(workspaceId);
      const sessionId = (await frame.load(scope)).sessions[workspaceId];
      if (sessionId === undefined) return EMPTY;
      try {
        const { session } = await readSession(scope, sessionId);
        // Thrown inside the try, but its code isn't one of a missing session, so the catch throws
        // it on.
        if (isActiveCompanionSession(session)) throw new Error(SESSION_ACTIVE);
        await learnFrom(scope, session);
      } catch (failure) {
        if (!(await isGone(scope, sessionId, failure))) throw failure;
      }
      // Reached after learning and also when the session is gone, since the pointer has to go
      // either way.
      await forgetCurrent(scope, sessionId);
      return EMPTY;
    },
  };
}
