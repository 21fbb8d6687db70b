import type {
  AutomationRecoveryResult,
  AutomationWorkspaceConversation,
  AutopilotCommandResult,
} from "@corvane/client-sdk/automations/commands.ts";
import type {
  AutomationCreationOptions,
  AutomationDetail,
  AutomationPage,
  AutomationsData,
  AutomationTemplate,
} from "@corvane/client-sdk/automations/records.ts";
import type { OfferedConnectorUse } from "@corvane/client-sdk/connectors/agreedUse.ts";
import type { AutomationRun } from "@corvane/client-sdk/automations/runs.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { orEmpty } from "../agents/payloadFields.ts";
import { oneOf, parsed, request, requestGroup, text } from "../ipc/contract.ts";
import { readAutomationPageQuery, readAutopilotCommand } from "./payloadFields.ts";

const workspace = text("workspaceId");

export const autopilotsRequests = requestGroup("autopilots", {
  load: request(workspace, orEmpty(text("automationId"))).returns<AutomationsData>(),
  loadCreationData: request(workspace).returns<{
    readonly creationOptions: AutomationCreationOptions;
    readonly templates: readonly AutomationTemplate[];
  }>(),
  loadConnectorUse: request(workspace, text("executorKind"), text("executorId")).returns<
    readonly OfferedConnectorUse[]
  >(),
  loadPage: request(workspace, parsed("query", readAutomationPageQuery)).returns<AutomationPage>(),
  loadDetail: request(workspace, text("automationId")).returns<AutomationDetail>(),
  loadRun: request(workspace, text("runId")).returns<AutomationRun>(),
  execute: request(
    workspace,
    oneOf("locale", supportedLocales),
    parsed("command", readAutopilotCommand),
  ).returns<AutopilotCommandResult>(),
  openWorkspaceConversation: request(workspace, text("workItemId"), text("runId")).returns<
    AutomationWorkspaceConversation | undefined
  >(),
  recoverWorkspaceConversations: request(workspace).returns<AutomationRecoveryResult>(),
});
