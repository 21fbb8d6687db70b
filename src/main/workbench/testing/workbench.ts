/*
 * Sets up a real DesktopWorkbench for tests over a fake runtime, a store in memory and a set of
 * approved directories. A test submits a request, takes the prompt that reaches the fake agent,
 * lets the agent emit updates or end the turn, and then waits for the state that it expects.
 * Changes, history deltas, inbox events and error codes are collected in arrays from the start.
 * Records outlive a workbench in the `saved` map, which can be handed to the next one.
 */
import type { AgentPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchChangeNotification,
  WorkbenchHistoryDeltaNotification,
} from "../../../shared/workbench/notifications.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionUpdate } from "../../agentRuntime/sessionUpdate.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { DesktopWorkbench } from "../desktopWorkbench.ts";
import type { WorkbenchDirectories } from "../engine/state.ts";
import type { WorkbenchInboxEvent, WorkbenchRequest } from "../ports.ts";
import { historyPageFromEntries } from "@corvane/client-sdk/workbench/historyPaging.ts";
import { parseStoredWorkbenchSession } from "../sessions/workbenchSession.ts";
import type { WorkbenchSessionStore } from "../sessionStore.ts";
import { createFakeRuntime } from "./fakeRuntime.ts";

/**
 * Its workspace has to be that of `place`, because the parser refuses a session whose owner
 * belongs to another workspace.
 */
export const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
export const place = { workspaceId: "w1", directory: "/work", directoryBookmark: "grant" };

/**
 * Another actorId makes the action run as a different person in the same workspace.
 */
export const asOwner = <Result>(action: () => Result, actorId = owner.actorId): Result =>
  runWithWorkbenchAccess({ owner: { ...owner, actorId }, loginSessionId: "login" }, action);

/**
 * Chunks have the same message id unless a test gives another one.
 */
export const chunk = (text: string, messageId = "m1"): SessionUpdate => ({
  kind: "agent-message",
  messageId,
  text,
});

export const permission = (requestId = "p1"): AgentPermissionRequest => ({
  requestId,
  toolCall: { id: "t1", title: "Run", kind: "execute", status: "pending" },
  options: [
    { id: "always", name: "Always", kind: "allow_always" },
    { id: "yes", name: "Yes", kind: "allow_once" },
    { id: "no", name: "No", kind: "reject_once" },
  ],
  requestedAt: 1,
});

/** A history as one line per entry. */
export const lines = (history: readonly StructuredHistoryEntry[]): string[] =>
  history.map((entry) =>
    "text" in entry
      ? `${entry.kind} ${entry.text}`
      : "message" in entry
        ? `${entry.kind} ${entry.message}`
        : entry.kind,
  );

/** Reads what it saves by the rules of the real store. `saved` is what a crash would leave. */
export function createMemoryStore(saved = new Map<string, StoredWorkbenchSession>()) {
  // History and outputs are taken out, so code that needs them can't get them from a list by
  // chance.
  const summaries = () =>
    [...saved.values()].map((session) => ({ ...session, history: [], outputs: undefined }));
  const store: WorkbenchSessionStore = {
    load: async (id) => saved.get(id) ?? null,
    async save(session) {
      // A remote record is kept as it is. Any other is parsed before the wait, so an invalid one
      // rejects the save and leaves the former record in place.
      const parsed = session.remoteRecord ? session : parseStoredWorkbenchSession(session);
      // The map changes only after this tick. Whoever reads without awaiting the save still gets
      // the former record.
      await new Promise((resolve) => process.nextTick(resolve));
      saved.set(session.id, parsed);
    },
    delete: async (id) => void saved.delete(id),
    list: async () => summaries(),
    // Each page holds all summaries; the page and its size are merely handed back.
    listWorkbenchPage: async (_, page, pageSize) => ({
      items: summaries(),
      total: saved.size,
      page,
      pageSize,
    }),
    // An unknown id is answered with a page of an empty history and not with an error.
    historyPage: async (id, request) => historyPageFromEntries(saved.get(id)?.history ?? [], request),
  };
  return { store, saved };
}

/** A workbench over fake ports. Handing it the `saved` of another one is a restart. */
export function createWorkbench(
  records?: Map<string, StoredWorkbenchSession>,
  approved = new Set(["/work grant"]),
) {
  const runtime = createFakeRuntime();
  const { store, saved } = createMemoryStore(records);
  // An approval is the path and the bookmark joined by a blank. The default "/work grant" fits
  // `place`, and the same path with another bookmark is denied. Forgetting a project removes only
  // the approval with the bookmark "grant".
  const directories: WorkbenchDirectories = {
    authorizeDirectory: async (path, bookmark) =>
      approved.has(`${path} ${bookmark}`) ? path : Promise.reject(new Error("DIRECTORY_SCOPE_DENIED")),
    approve: ({ path, bookmark }) => void approved.add(`${path} ${bookmark}`),
    forgetProject: async (_, path) => void approved.delete(`${path} grant`),
  };
  const workbench = new DesktopWorkbench(runtime.cli, directories, store);
  // Both kinds go into one array, which keeps their order relative to each other. They are told
  // apart by "areas", which until() looks for.
  const notifications: (WorkbenchChangeNotification | WorkbenchHistoryDeltaNotification)[] = [];
  const inbox: WorkbenchInboxEvent[] = [];
  const reports: string[] = [];
  workbench.subscribeChanges((change) => notifications.push(change));
  workbench.subscribeHistoryDeltas((delta) => notifications.push(delta));
  workbench.setInboxEventPort({ record: (_, event) => inbox.push(event), forgetSession() {} });
  workbench.setErrorReporter({ report: (_, code) => void reports.push(code) });

  // The prompt is repeated at the end because a request with an undefined prompt would otherwise
  // overwrite the default "hello". userText follows the prompt unless the request has its own.
  const submit = (request: Partial<WorkbenchRequest>) =>
    asOwner(() => {
      const { prompt = "hello" } = request;
      return workbench.createSession({ ...place, userText: prompt, ...request, prompt });
    });
  /** Sends a further message to the session "s1". */
  const send = (prompt: string, request: Partial<WorkbenchRequest> = {}) =>
    submit({ resumeSessionId: "s1", prompt, ...request });
  /** Lets everything run that does not wait for the test or a timer. */
  const settle = async () => {
    // Each round lets pending promises and ticks run. The number of rounds is fixed, so a prompt
    // left open by the test doesn't block it.
    for (let round = 0; round < 20; round += 1) await new Promise(setImmediate);
  };
  return {
    ...runtime,
    workbench,
    store,
    saved,
    directories,
    approved,
    notifications,
    inbox,
    reports,
    submit,
    send,
    settle,
    /** Starts the session "s1" and returns its prompt. */
    async start(request: Partial<WorkbenchRequest> = {}) {
      // The channel keeps the prompt if it arrives before next() is called. It hands out the
      // oldest one first, so earlier prompts must have been taken.
      await submit({ sessionId: "s1", ...request });
      return runtime.prompts.next();
    },
    /** Resolves with the record once a change has announced this state. */
    async until(state: WorkbenchSessionState, sessionId = "s1"): Promise<StoredWorkbenchSession> {
      const reached = Promise.withResolvers<void>();
      // Only the latest change of the session counts; a state that it has already left is not
      // reached. The array is filled by the subscription made above, which therefore has to exist
      // before this one.
      const isReached = () =>
        notifications.findLast(
          (each): each is WorkbenchChangeNotification => "areas" in each && each.sessionId === sessionId,
        )?.sessionState === state;
      const unsubscribe = workbench.subscribeChanges(() => isReached() && reached.resolve());
      // If the state is there already, no further change may come, and waiting for one would hang.
      if (!isReached()) await reached.promise;
      unsubscribe();
      // The work that follows the change gets its chance to run, so the record returned includes
      // it.
      await settle();
      return workbench.getSession(sessionId);
    },
  };
}
