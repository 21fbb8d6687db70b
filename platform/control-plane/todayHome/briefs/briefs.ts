/*
 * Binds the brief operations of the client SDK to the functions that carry them out, and brings
 * along the tables for executions, notices and agent history. The handlers hold no logic: they
 * pass on the control plane and the caller, and return what the function returns.
 */
import { todayBriefExecutionOperations } from "@corvane/client-sdk/controlPlane/operations/todayBriefExecutions.ts";
import { todayBriefOperations } from "@corvane/client-sdk/controlPlane/operations/todayBriefs.ts";
import { controlPlaneModule } from "../../module.ts";
import {
  agentHistoryMigration,
  readAgentHistory,
  syncAgentConversations,
  writeAgentConsent,
} from "./agentHistory.ts";
import { executionsMigration, openExecution, readExecution, updateExecution } from "./executions.ts";
import { searchNews } from "./news.ts";
import { acknowledgeBriefNotice, claimBriefNotice, noticesMigration } from "./notices.ts";
import { sampleWeather } from "./weather.ts";

export const todayBriefs = controlPlaneModule({
  name: "today briefs",
  operations: { ...todayBriefExecutionOperations, ...todayBriefOperations },
  migrations: {
    "create-executions": executionsMigration,
    "create-notices": noticesMigration,
    "create-agent-history": agentHistoryMigration,
  },
  // The workspace id in the arguments goes unused. The functions for stored data take workspace
  // and actor from the caller, so a new handler should pass the caller on as well.
  handlers: (plane) => ({
    openTodayBriefExecutionV1: (caller, _workspaceId, opening) => openExecution(plane, caller, opening),
    getTodayBriefExecutionV1: (caller, _workspaceId, id, lease) => readExecution(plane, caller, id, lease),
    updateTodayBriefExecutionV1: (caller, _workspaceId, id, lease, command) =>
      updateExecution(plane, caller, id, lease, command),

    claimTodayBriefNoticeV1: (caller) => claimBriefNotice(plane, caller),
    acknowledgeTodayBriefNoticeV1: (caller, _workspaceId, id, acknowledgement) =>
      acknowledgeBriefNotice(plane, caller, id, acknowledgement),

    getBriefAgentHistoryV1: (caller) => readAgentHistory(plane, caller),
    // The tag carries the version on which the change is based; the sync below has its version in
    // the body instead.
    updateBriefAgentHistoryV1: (caller, _workspaceId, tag, { enabled }) =>
      writeAgentConsent(plane, caller, tag, enabled),
    syncBriefAgentHistoryV1: (caller, _workspaceId, history) =>
      syncAgentConversations(plane, caller, history),

    // Hands on the caller's signal, so that a search can end with the request it belongs to.
    searchTodayNews: (caller, _tenantId, _workspaceId, context) => searchNews(context, caller.signal),
    // Takes the time from the control plane, so a test clock applies here too.
    getSampleWeatherV1: () => sampleWeather(plane.now()),
  }),
});
