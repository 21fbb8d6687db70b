import type { AutomationProfile } from "./profile.ts";

export const defaultAutomationProfile = (): AutomationProfile => ({
  version: 1,
  workflowSteps: [{ id: "step-1", kind: "RUN_AGENT", title: "运行智能体", approvalRequired: false }],
  governanceRisk: "STANDARD",
  releaseState: "PUBLISHED",
  monitoringLevel: "BASIC",
  workType: "SCHEDULED",
  contextScope: "WORKSPACE",
  permissionScope: "TASK_WRITE",
  approvalGate: "BEFORE_WRITE",
  failureStrategy: "RETRY_THEN_NOTIFY",
  backfillPolicy: "AUTO_BACKFILL",
  outputTarget: "WORK_ITEM",
  evidencePolicy: "SUMMARY",
  goalLoop: "OFF",
  showInWorkspace: false,
  reuseConversation: false,
  executionEnvironment: "local",
  usesOwnLogins: false,
});
