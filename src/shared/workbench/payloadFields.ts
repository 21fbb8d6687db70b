/*
 * Builds readers that take one fixed-choice field each from a payload and are shared by the
 * request readers. The run-mode, binding, location and approval-policy lists come from the client
 * SDK, while the `delivery` values are listed here.
 */
import { choiceReader } from "../ipc/payload.ts";
import {
  workbenchApprovalPolicies,
  workbenchDirectoryBindings,
  workbenchExecutionLocations,
  workbenchRunModes,
} from "@corvane/client-sdk/workbench/sessions.ts";

export const readWorkbenchRunMode = choiceReader("mode", workbenchRunModes);

export const readWorkbenchDirectoryBinding = choiceReader("directoryBinding", workbenchDirectoryBindings);

export const readWorkbenchExecutionLocation = choiceReader("executionLocation", workbenchExecutionLocations);

export const readWorkbenchMessageDelivery = choiceReader("delivery", ["steer", "queue", "followup"]);

export const readWorkbenchApprovalPolicy = choiceReader("approvalPolicy", workbenchApprovalPolicies);
