import * as z from "zod/mini";
import { body, operation } from "../operation.ts";

export type FirstRunGuideAnswer = "completed" | "skipped";

/** A member's answer to one revision of the guide. */
export interface FirstRunGuideRecord {
  readonly revision: string;
  readonly state: FirstRunGuideAnswer | "pending";
}

const answer = z.lazy(() => z.object({ state: z.enum(["completed", "skipped"]) }));

export const firstRunGuideOperations = {
  getFirstRunGuideV1: operation(
    "GET /v1/workspaces/{workspaceId}/first-run-guides/{revision}",
    "workspaceId",
    "revision",
  ).returns<FirstRunGuideRecord>(),
  answerFirstRunGuideV1: operation(
    "PUT /v1/workspaces/{workspaceId}/first-run-guides/{revision}",
    "workspaceId",
    "revision",
    body(answer),
  )
    .role("VIEWER")
    .returns<FirstRunGuideRecord>(),
};
