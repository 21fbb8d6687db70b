import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type { TodayAgentSourceSnapshot } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import type { TodayNewsResult, TodayNewsSearchContext } from "@corvane/client-sdk/todayHome/brief/news.ts";
import type { TodayBriefWeather } from "@corvane/client-sdk/todayHome/brief/weather.ts";
import type { TodayMomentsActionResult } from "@corvane/client-sdk/todayHome/moments/actionResult.ts";
import { oneOf, optional, request, requestGroup, text, unchecked, uncheckedRecord } from "../ipc/contract.ts";

const workspaceId = text("workspaceId");
const expectedActorId = text("expectedActorId");
const briefRequest = unchecked<object>("request");

/** A request that names an execution is answered with an envelope, so that a failure's details reach the page. */
export type BriefResult<Value> = Value | TodayMomentsActionResult<Value>;

/** The form's summary is there only for the first to-dos of systems that have forms. */
export type VisibleTodo = ExternalTodo & { readonly briefFormSummary?: string };

/** What the brief is written from, and its calls to the model. The service checks that the member is still there. */
export const todayBriefsRequests = requestGroup("todayBriefs", {
  loadAgentSources: request(workspaceId, expectedActorId, optional(oneOf("purpose", ["brief", "profile"])))
    .as("agent-sources")
    .returns<TodayAgentSourceSnapshot>(),
  loadNews: request(workspaceId, expectedActorId, uncheckedRecord<TodayNewsSearchContext>("context"))
    .as("news")
    .returns<BriefResult<TodayNewsResult>>(),
  loadWeather: request(workspaceId, expectedActorId).as("weather").returns<TodayBriefWeather | undefined>(),
  extractFacts: request(workspaceId, briefRequest, text("content"), expectedActorId).returns<
    BriefResult<string>
  >(),
  synchronizeMemories: request(workspaceId, briefRequest, expectedActorId).returns<BriefResult<unknown>>(),
  compose: request(workspaceId, briefRequest, expectedActorId).returns<unknown>(),
  composeProfile: request(workspaceId, briefRequest, expectedActorId).returns<unknown>(),
  composeHarness: request(workspaceId, uncheckedRecord<object>("request"), expectedActorId).returns<
    BriefResult<unknown>
  >(),
  diary: request(workspaceId, briefRequest, expectedActorId).returns<unknown>(),
  composeDiary: request(workspaceId, briefRequest, expectedActorId).returns<unknown>(),
});

/** Served by the to-dos themselves, also where there is no brief. */
export const visibleTodosRequests = requestGroup("todayBriefs", {
  loadVisibleTodos: request(workspaceId, expectedActorId)
    .as("visible-todos")
    .returns<{ readonly items: readonly VisibleTodo[]; readonly total: number }>(),
});
