import * as z from "zod/mini";
import { briefAgentHistoryInput, type TodayBriefAgentHistory } from "../../todayHome/brief/agentHistory.ts";
import {
  briefExecutionOpening,
  type OpenedTodayBriefExecution,
  type TodayBriefNotice,
} from "../../todayHome/brief/editions.ts";
import { newsSearchContext, type TodayNewsResult } from "../../todayHome/brief/news.ts";
import type { WeatherForecast } from "../../todayHome/brief/weather.ts";
import { boundedString, count, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

const TODAY = "/v1/workspaces/{workspaceId}/today";
const HISTORY = `${TODAY}/brief-agent-history` as const;
/** Excerpts of some eighty conversations; a character can take four bytes, and quotes are escaped once more. */
const MAX_CONVERSATIONS = 6_000_000;

/** All of it is the member's own, so viewers have it too. */
export const todayBriefOperations = {
  /** Starts the composition of an edition, or goes on with it, unless another desktop does. */
  openTodayBriefExecutionV1: operation(
    `POST ${TODAY}/brief-executions`,
    "workspaceId",
    body(briefExecutionOpening),
  )
    .role("VIEWER")
    .returns<OpenedTodayBriefExecution>(),

  /** Nothing while every edition has been announced. */
  claimTodayBriefNoticeV1: operation(`POST ${TODAY}/brief-notices:claim`, "workspaceId")
    .role("VIEWER")
    .returns<TodayBriefNotice | Record<string, never>>(),
  acknowledgeTodayBriefNoticeV1: operation(
    `POST ${TODAY}/brief-notices/{noticeId}/acknowledgement`,
    "workspaceId",
    "noticeId",
    body(z.lazy(() => z.object({ leaseToken: uuid, delivered: z.boolean() }))),
  ).role("VIEWER"),

  getBriefAgentHistoryV1: operation(`GET ${HISTORY}`, "workspaceId").returns<TodayBriefAgentHistory>(),
  /** Withdrawing the consent also deletes the conversations. */
  updateBriefAgentHistoryV1: operation(
    `PUT ${HISTORY}`,
    "workspaceId",
    entityTag,
    body(briefAgentHistoryInput),
  )
    .role("VIEWER")
    .returns<TodayBriefAgentHistory>(),
  /** Returns the record as it is then: without consent, or with another version, nothing is stored. */
  syncBriefAgentHistoryV1: operation(
    `PUT ${HISTORY}/conversations`,
    "workspaceId",
    body(z.lazy(() => z.object({ version: count, conversations: boundedString(MAX_CONVERSATIONS) }))),
  )
    .role("VIEWER")
    .maxBody(4 * MAX_CONVERSATIONS)
    .returns<TodayBriefAgentHistory>(),

  searchTodayNews: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/today-news:search",
    "tenantId",
    "workspaceId",
    body(newsSearchContext),
  )
    .role("VIEWER")
    .timeout(90_000)
    .returns<TodayNewsResult>(),

  /** In the form of the service that the host asks for the weather. */
  getSampleWeatherV1: operation("GET /v1/sample-weather").public().returns<WeatherForecast>(),
};
