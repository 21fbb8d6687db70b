import { present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { HomeSubject } from "@corvane/product-ui/todayHome/types.ts";
import type { ReadConversation } from "@corvane/product-ui/todayHome/companion/conversationCache.ts";
import type { LocalWorkbenchSession, WorkbenchActions } from "@corvane/product-ui/workbench/types.ts";
import type {
  CompanionHistoryEntry,
  DigitalCompanionConversation,
} from "../../../shared/digitalCompanion/types.ts";
import {
  companionPlaceActions,
  companionSendOptions,
  type CompanionPlace,
} from "../../digitalCompanion/chat/actions.ts";
import { mapWorkbenchSession } from "../../workbench/mapping.ts";
import { homeIdentityCheck } from "../homeIdentity.ts";

export interface HomeConversationContext extends CompanionPlace {
  /** What the conversation is about; the page's own without one. */
  readonly subject: HomeSubject | undefined;
  /** The latest entries of one session. */
  readonly readConversation: (sessionId: string) => Promise<ReadConversation<DigitalCompanionConversation>>;
  /** Reads the conversation's latest entries again, for the page too. */
  readonly readPage: () => Promise<ReadConversation<DigitalCompanionConversation>>;
  /** What the page shows while a message is sent. */
  readonly homeContext: () => object;
}

/** How soon a conversation is read again of which only a copy could be shown, and the longest pause after that. */
const RETRY_MS = { first: 2000, last: 30_000 };

const timeOf = (history: readonly StructuredHistoryEntry[]) => history.at(-1)?.at ?? 0;

/** The companion's conversation on the home page, of which only the end is loaded at first. */
export function createHomeConversationActions(context: HomeConversationContext): WorkbenchActions {
  const { bridge, workspaceId, directory, known, subject } = context;
  const { digitalCompanion, workbench } = bridge;
  const { own, actions, toEntry } = companionPlaceActions(context);
  const withContext = (entry: CompanionHistoryEntry) => {
    const { todayReference, todayReferences, todayPageAction } = entry;
    return { ...toEntry(entry), ...present({ todayReference, todayReferences, todayPageAction }) };
  };

  const listeners = new Set<Parameters<typeof actions.subscribe>[0]>();
  let retry: ReturnType<typeof setTimeout> | undefined;
  let retryMs = RETRY_MS.first;

  /** The copy may lack the last messages, and nothing else would announce them. */
  function followUp({ sessionId, isCopy }: ReadConversation<DigitalCompanionConversation>): void {
    if (!isCopy) retryMs = RETRY_MS.first;
    if (!isCopy || sessionId === undefined || retry !== undefined) return;
    retry = setTimeout(() => {
      retry = undefined;
      for (const listener of listeners) listener({ sessionId, areas: ["session", "history"] });
    }, retryMs);
    retryMs = Math.min(retryMs * 2, RETRY_MS.last);
  }

  function toSessions(page: DigitalCompanionConversation): LocalWorkbenchSession[] {
    const { sessionId, state = "completed", history, queuedMessages, model, reasoningEffort } = page;
    if (sessionId === undefined) return [];
    known.add(sessionId);
    const prompt = history.findLast((entry) => entry.kind === "user-message")?.text ?? "";
    return [
      {
        id: sessionId,
        prompt,
        state,
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        executionLocation: "local",
        sessionContext: null,
        mcpServerIds: [],
        directory,
        createdAt: 0,
        updatedAt: timeOf(history),
        ...present({ queuedMessages, model, reasoningEffort }),
      },
    ];
  }

  return {
    ...actions,
    ui: own.ui,
    orchestrations: own.orchestrations,

    subscribe(listener) {
      const stop = actions.subscribe(listener);
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
        stop();
      };
    },
    async list() {
      const page = await context.readPage();
      followUp(page);
      return toSessions(page);
    },
    async historyPage(sessionId, request) {
      const { beforeSequence, aroundSequence, afterSequence } = request;
      if (aroundSequence !== undefined || afterSequence !== undefined) {
        const page = await workbench.historyPage(sessionId, request);
        return { ...page, entries: page.entries.map(toEntry) };
      }
      const page = await (beforeSequence === undefined
        ? context.readConversation(sessionId)
        : digitalCompanion.conversationPage(workspaceId, beforeSequence, sessionId, subject?.id));
      if (page.sessionId !== sessionId) throw new Error("DIGITAL_COMPANION_SESSION_CHANGED");
      followUp(page);
      const entries = page.history.map(withContext);
      return {
        entries,
        hasMoreBefore: page.hasMoreBefore === true,
        hasMoreAfter: false,
        total: entries.length,
      };
    },

    async run(request) {
      const isShown = homeIdentityCheck();
      if (!isShown()) throw new Error("WORKBENCH_IDENTITY_CHANGED");
      const homeContext = context.homeContext();
      const sent = await digitalCompanion.send(workspaceId, request.prompt, request.model, {
        ...companionSendOptions(request),
        responseStyle: "concise",
        homeContext,
        // The companion goes on with the page's conversation by itself.
        ...(subject && present({ sessionId: request.resumeSessionId })),
      });
      const [session] = toSessions(sent);
      if (!session) throw new Error("DIGITAL_COMPANION_SESSION_INVALID");
      // The message is accepted, wherever the member is by now: as a draft it would be sent twice.
      if (!isShown()) return session;
      void context.readPage().catch(() => undefined);
      // The message arrives without what it is about, which is noted once it is accepted.
      if ("selected" in homeContext)
        for (const listener of listeners) listener({ sessionId: session.id, areas: ["history"] });
      return session;
    },
    recover: async (sessionId, _directory, { model, reasoningEffort } = {}) =>
      mapWorkbenchSession(
        await digitalCompanion.recover(workspaceId, sessionId, {
          ...present({ model, reasoningEffort }),
          responseStyle: "concise",
          homeContext: context.homeContext(),
        }),
      ),
    stop: (sessionId) => digitalCompanion.stop(workspaceId, sessionId),
  };
}
