import { todayMomentsActionResult } from "@corvane/client-sdk/todayHome/moments/actionResult.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Lazy } from "../../../shared/async/lazy.ts";
import { todayBriefsRequests, visibleTodosRequests } from "../../../shared/todayHome/briefRequests.ts";
import { requestRows } from "../../requestRows.ts";
import type { DesktopShellDependencies } from "../../dependencies.ts";
import type { DesktopTodayBriefService } from "./core.ts";
import { loadVisibleTodos } from "./visibleTodos.ts";

/**
 * Optional, so a shell can be built without the brief service.
 */
declare module "../../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly todayBriefs?: Lazy<DesktopTodayBriefService>;
  }
}

/** Whoever works under an execution needs a failure's details, which a thrown error loses on the way to the page. */
const enveloped = <Value>(request: unknown, run: () => Promise<Value>) =>
  isRecord(request) && request["execution"] ? todayMomentsActionResult(run) : run();

const visibleTodos = (all: DesktopShellDependencies) => ({
  loadVisibleTodos: (workspaceId: string, actorId: string) => loadVisibleTodos(all, workspaceId, actorId),
});

/**
 * For news the execution is looked for in the search context, for the others in the request
 * itself.
 */
const briefRows = requestRows(todayBriefsRequests, "todayBriefs", {
  loadNews: (briefs) => (workspaceId, actorId, context) =>
    enveloped(context, () => briefs.loadNews(workspaceId, actorId, context)),
  extractFacts: (briefs) => (workspaceId, request, content, actorId) =>
    enveloped(request, () => briefs.extractFacts(workspaceId, request, content, actorId)),
  synchronizeMemories: (briefs) => (workspaceId, request, actorId) =>
    enveloped(request, () => briefs.synchronizeMemories(workspaceId, request, actorId)),
  composeHarness: (briefs) => (workspaceId, request, actorId) =>
    enveloped(request, () => briefs.composeHarness(workspaceId, request, actorId)),
});

export const todayBriefsRows = [...briefRows, ...requestRows(visibleTodosRequests, visibleTodos)];
