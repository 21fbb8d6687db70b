/*
 * Connects the workbench's IPC requests to the services that answer them. An entry either names a
 * workbench method or is a function that takes the workbench and returns the handler. Handlers
 * that return conversations shrink them first: edits and runs keep the latest entries, and lists
 * drop fields that a list has no use for.
 */
import { validateWorkbenchPromptSuggestionRequest } from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import { parseWorkbenchUiResult } from "@corvane/client-sdk/workbench/ui.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { refusePayload } from "../../shared/ipc/payload.ts";
import type { WorkbenchRunInput } from "../../shared/workbench/payloads.ts";
import { workbenchRequests, workbenchUiRequests } from "../../shared/workbench/requests.ts";
import { workbenchHomeConversationHistory } from "../../shared/workbench/rules.ts";
import { WORKBENCH_SEARCH_QUERY_MAX_LENGTH } from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { requestRows, requireService } from "../requestRows.ts";
import type { DesktopWorkbench } from "./desktopWorkbench.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    /** Behind `protectWorkbench`, which makes every owner and session check for these rows. */
    readonly workbench?: Lazy<DesktopWorkbench>;
    /**
     * Separate from the workbench, because the run row takes its handler from here and ignores the
     * workbench it is given.
     */
    readonly workbenchRun?: (input: WorkbenchRunInput) => Promise<StoredWorkbenchSession>;
  }
}

/** Lists only need a title from it, and are read again with every change of a conversation. */
const MAX_LISTED_PROMPT = 4000;

const summaryOf = (
  // Of thousands of conversations, a fourth of the list would say that they are the reader's.
  { outputs: _outputs, ownerScope: _ownerScope, ...session }: StoredWorkbenchSession,
  history: StoredWorkbenchSession["history"],
): StoredWorkbenchSession => {
  // A goal keeps its whole prompt. In other modes a prompt of 10,000 characters is listed with its
  // first 4,000.
  const prompt = session.mode === "GOAL" ? session.prompt : session.prompt.slice(0, MAX_LISTED_PROMPT);
  return { ...session, prompt, history };
};

/** One page of history: a long conversation must not cross to the page with every change of it. */
const RECENT_ENTRIES = 30;

const withRecentHistory =
  <Values extends unknown[]>(change: (...values: Values) => Promise<StoredWorkbenchSession>) =>
  async (...values: Values): Promise<StoredWorkbenchSession> => {
    const session = await change(...values);
    // A copy, so the session that the service returned keeps its full history. With 99 entries the
    // last 30 remain; a shorter history stays whole.
    return { ...session, history: session.history.slice(-RECENT_ENTRIES) };
  };

export const workbenchRows = [
  ...requestRows(workbenchRequests, "workbench", {
    detect: "detectCli",
    commands: "listCommands",
    search: "searchSessions",
    permissions: "pendingPermissions",
    retryMemoryConsolidation: "retryDigitalEmployeeMemory",
    run: (_workbench, { dependencies }) => withRecentHistory(requireService(dependencies, "workbenchRun")),
    // Called through an arrow function so that `workbench` stays the receiver; passing
    // `workbench.recover` itself would lose `this`.
    recover: (workbench) => withRecentHistory((request) => workbench.recover(request)),
    controlGoal: (workbench) =>
      withRecentHistory((sessionId, control) => workbench.controlGoal(sessionId, control)),
    renameSession: (workbench) =>
      withRecentHistory((sessionId, title) => workbench.renameSession(sessionId, title)),
    saveSessionToProject: (workbench) =>
      withRecentHistory((sessionId, project) => workbench.saveSessionToProject(sessionId, project)),
    updateApprovalPolicy: (workbench) =>
      withRecentHistory((sessionId, policy) => workbench.updateApprovalPolicy(sessionId, policy)),
    updateDesensitizationEnabled: (workbench) =>
      withRecentHistory((sessionId, enabled) => workbench.updateDesensitizationEnabled(sessionId, enabled)),

    // History is emptied for each listed session, whatever its length. The freeze is shallow: it
    // covers the array, not the summaries in it.
    list: (workbench) => async (workspaceId, sessionId, changedSince) =>
      // Frozen, since thousands of them would hold up the host if they were sent at once.
      Object.freeze(
        (await workbench.listSessions(workspaceId, sessionId, changedSince)).map((session) =>
          summaryOf(session, []),
        ),
      ),
    listPage: (workbench) => async (workspaceId, page, pageSize, sessionIds, query) => {
      // A query is only accepted together with the session ids it belongs to. An empty array
      // counts as given, so `sessionIds: []` passes this check and an absent one doesn't. Nothing
      // returns after refusePayload, so it must throw to keep the service from being called.
      if (query !== undefined && (!sessionIds || query.length > WORKBENCH_SEARCH_QUERY_MAX_LENGTH)) {
        refusePayload();
      }
      const found = await workbench.listSessionsPage(workspaceId, page, pageSize, sessionIds, query);
      const items = found.items.map((item) =>
        summaryOf(item, workbenchHomeConversationHistory(item.history)),
      );
      // The spread keeps the total and page numbers as the service reported them; only the items
      // are replaced.
      return { ...found, items };
    },
    // A request that the validator turns into null or undefined is refused before the workbench
    // sees it.
    suggestPrompt: (workbench) => (request) =>
      workbench.suggestPrompt(validateWorkbenchPromptSuggestionRequest(request) ?? refusePayload()),
  }),
  ...requestRows(workbenchUiRequests, "workbench", {
    pending: "pendingUiRequests",
    // The result is parsed before the call, so a malformed one fails with the parser's own code,
    // WORKBENCH_UI_RESULT_INVALID, and the pending request isn't resolved with it.
    resolve: (workbench) => (sessionId, requestId, result) =>
      workbench.resolveUiRequest(sessionId, requestId, parseWorkbenchUiResult(result)),
  }),
];
