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

const DELEGATE_LINK = /\]\(mention:\/\/(?:agent|digital_employee|squad)\/[^)]/i;

/** Whether a prompt names who is to do it; such a prompt gets no work partner added. */
export function hasExplicitWorkbenchDelegate(prompt: string): boolean {
  const link = DELEGATE_LINK.exec(prompt);
  return link !== null && prompt.includes(")", link.index + link[0].length);
}
