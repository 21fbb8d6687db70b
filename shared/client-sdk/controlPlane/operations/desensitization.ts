import * as z from "zod/mini";
import { governanceOperations, type DesensitizationPreference } from "../../desensitization/governance.ts";
import { body, operation } from "../operation.ts";

export const desensitizationOperations = {
  /** Also reads; the result depends on the request's `operation`. */
  desensitizationGovernanceV1: operation(
    "POST /v1/workspaces/{workspaceId}/desensitization/governance",
    "workspaceId",
    body(z.lazy(() => z.looseObject({ operation: z.enum(governanceOperations) }))),
  )
    .role("VIEWER")
    .returns<unknown>(),
  getDesensitizationPreferenceV1: operation(
    "GET /v1/workspaces/{workspaceId}/desensitization/preference",
    "workspaceId",
  ).returns<DesensitizationPreference>(),
};
