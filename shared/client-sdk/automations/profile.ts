import { isRecord, parseJson } from "../validation/values.ts";
import type { AutomationExecutorKind, AutomationMode } from "./definition.ts";
import { automationStepFromDraft, type AutomationWorkflowStep } from "./workflowSteps.ts";

/**
 * Whether its creator lets others read what only their own logins and keys open. Automations from before this choice
 * keep their creator's connectors, and nothing else.
 */
export type OwnLoginsUse = boolean | "connectors";

/** The settings that travel in an automation's description. */
export interface AutomationProfile {
  readonly version: 1;
  readonly workflowSteps: readonly AutomationWorkflowStep[];
  readonly governanceRisk: string;
  readonly releaseState: string;
  readonly monitoringLevel: string;
  readonly workType: string;
  readonly contextScope: string;
  readonly permissionScope: string;
  readonly approvalGate: string;
  readonly failureStrategy: string;
  /** "AUTO_BACKFILL" makes up for a time that the control plane missed. */
  readonly backfillPolicy: string;
  readonly outputTarget: string;
  readonly evidencePolicy: string;
  readonly goalLoop: string;
  /** Each run is a conversation in the creator's workbench. */
  readonly showInWorkspace: boolean;
  /** The runs share one conversation. */
  readonly reuseConversation: boolean;
  readonly executionEnvironment: "local" | "cloud";
  readonly usesOwnLogins: OwnLoginsUse;
  readonly modelProvider?: string | undefined;
  readonly modelId?: string | undefined;
  readonly localDirectoryPath?: string | undefined;
  /**
   * Where an agent has written the instructions: which of their folders the runs may read besides their own, as its user
   * has agreed to, or has named them later.
   */
  readonly readFolders?: readonly string[] | undefined;
}

const MARKER = /\n*<!-- corvane-automation-profile (\{[^\n]*\}) -->\s*$/;

/** The runbook with the profile behind it, in a form that Markdown doesn't show. */
export function composeAutomationDescription(runbook: string, profile: AutomationProfile): string {
  // Older desktops save "connectors" as false, but leave fields alone that they don't know.
  const keepsConnectors = profile.usesOwnLogins === "connectors" || undefined;
  // A path may hold the comment's end.
  const encoded = JSON.stringify({ ...profile, keepsConnectors }).replaceAll(">", "\\u003e");
  return `${runbook}\n\n<!-- corvane-automation-profile ${encoded} -->`;
}

/** Undefined for a description without one, which then is all runbook. */
export function extractAutomationProfile(description: string): AutomationProfile | undefined {
  const encoded = MARKER.exec(description)?.[1];
  if (encoded === undefined) return undefined;
  const profile = parseJson(encoded);
  if (!isRecord(profile) || profile["version"] !== 1) return undefined;
  const { workflowSteps: drafts, keepsConnectors, ...settings } = profile;
  if (keepsConnectors === true) settings["usesOwnLogins"] ||= "connectors";
  // Other programs write descriptions too.
  const workflowSteps = Array.isArray(drafts)
    ? drafts.flatMap((draft, position) => automationStepFromDraft(draft, position) ?? [])
    : [];
  return { ...(settings as unknown as AutomationProfile), workflowSteps };
}

export const stripAutomationProfile = (description: string): string =>
  extractAutomationProfile(description) ? description.replace(MARKER, "") : description;

/** Whether the runs leave their work to conversations on the creator's desktop. */
export const opensWorkspaceConversation = (
  profile: Pick<AutomationProfile, "showInWorkspace" | "executionEnvironment"> | undefined,
): boolean => profile?.showInWorkspace === true && profile.executionEnvironment !== "cloud";

/** An orchestration runs on the control plane, whose runs have a page of their own. */
export const automationWorkspaceConversationEnabled = (
  executorKind: AutomationExecutorKind,
  requested: boolean,
): boolean => requested && executorKind !== "ORCHESTRATION";

export const automationExecutionModeForTarget = (target: "conversation" | "task"): AutomationMode =>
  target === "conversation" ? "RUN_ONLY" : "CREATE_WORK_ITEM";
