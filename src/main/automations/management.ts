/*
 * Runs an agent's automation command through the client library, provided that the scope still
 * belongs to the expected actor. Two hooks bring in the local bindings: one checks them on
 * enabling, the other removes them on deletion.
 */
import {
  executeWorkbenchAutomation,
  type WorkbenchAutomationCommand,
} from "@corvane/client-sdk/automations/management.ts";
import { extractAutomationProfile } from "@corvane/client-sdk/automations/profile.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import type { AutomationDirectories } from "./directories.ts";
import type { AutomationScope } from "./scope.ts";

/** The automations of whoever owns the conversation, as its agent asks for them. */
export async function manageAutomationFromWorkbench(
  scope: AutomationScope,
  directories: AutomationDirectories,
  actorId: string,
  command: WorkbenchAutomationCommand,
) {
  if (scope.actorId !== actorId) throw identityChanged();
  return executeWorkbenchAutomation(command, scope, {
    beforeEnable: (automationId, { description }) =>
      directories.requireWorkspaceConversationBinding(
        scope,
        automationId,
        extractAutomationProfile(description),
      ),
    // A store that fails here must not make the deletion look failed, so its error is dropped.
    afterDelete: (automationId) => directories.forget(scope, automationId).catch(() => undefined),
  });
}
