import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import { containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { runMessageId } from "../../../shared/automations/localConversations.ts";
import { workbenchMcpIds } from "../../../shared/workbench/mcpIds.ts";
import type {
  WorkbenchModelSelection,
  WorkbenchReasoningEffort,
} from "@corvane/client-sdk/workbench/models.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import type { ConversationReaders } from "../../agentRuntime/executionHost.ts";
import type { WorkbenchResubmission } from "../engine/state.ts";
import {
  isResumableId,
  requireTrustedWorkbenchContext,
  requireWorkbenchApprovalPolicy,
  requireWorkbenchDirectoryBinding,
  requireWorkbenchExecutionLocation,
  requireWorkbenchExperience,
  requireWorkbenchModelSelection,
  requireWorkbenchReasoningEffort,
  requireWorkbenchRunMode,
  requireWorkspaceId,
} from "../engine/validation.ts";
import type { ResolvedWorkbenchAttachment } from "../filePorts.ts";
import type { WorkbenchRequest } from "../ports.ts";

/** Joins the parts that are there with blank lines. */
export const paragraphs = (...parts: readonly (string | undefined)[]): string | undefined =>
  parts.filter(Boolean).join("\n\n") || undefined;

/** A request's settings with their defaults. The order of the checks decides which code a bad request gets. */
export function validateRunRequest(request: WorkbenchRequest) {
  requireWorkspaceId(request.workspaceId);
  const settings = {
    directoryBinding: requireWorkbenchDirectoryBinding(request.directoryBinding),
    // Pasted text may hold a NUL, which the store refuses: a record with one could never be saved again.
    prompt: trimText(request.prompt.replaceAll("\0", "")),
    userText: trimText(request.userText.replaceAll("\0", "")),
    experience: requireWorkbenchExperience(request.experience),
    trustedContext: paragraphs(
      requireTrustedWorkbenchContext(request.trustedContext),
      request.attachmentContext,
    ),
    trustedCompletionContext: requireTrustedWorkbenchContext(request.trustedCompletionContext),
    mode: requireWorkbenchRunMode(request.mode),
    approvalPolicy: requireWorkbenchApprovalPolicy(request.approvalPolicy),
    executionLocation: requireWorkbenchExecutionLocation(request.executionLocation),
    model: requireWorkbenchModelSelection(request.model),
    reasoningEffort: requireWorkbenchReasoningEffort(request.reasoningEffort),
  };
  workbenchMcpIds(request.mcpServerIds);
  const { prompt } = settings;
  const { attachmentIds = [], sessionId, resumeSessionId } = request;
  if (prompt === "" && attachmentIds.length === 0) throw new Error("WORKBENCH_PROMPT_INVALID");
  if (request.sensitivePromptConfirmed !== true && containsCredentialLikeText(prompt))
    throw new Error("WORKBENCH_PROMPT_SECRET_DENIED");
  if (resumeSessionId !== undefined && (!isResumableId(resumeSessionId) || sessionId !== undefined))
    throw new Error("WORKBENCH_SESSION_ID_INVALID");
  return settings;
}

/** A valid request whose session id is reserved and whose directory is authorised. */
export interface AcceptedRequest
  extends Readonly<ReturnType<typeof validateRunRequest>>, WorkbenchResubmission {
  readonly id: string;
  /** The real path. */
  readonly directory: string;
  /** Fires on a stop or a quit. */
  readonly signal: AbortSignal;
  /** Of a session that is open already: whether the workspace's settings are still those that it was opened with. */
  readonly isAsSet: Promise<boolean> | undefined;
}

/** Everything that a turn needs. */
export interface Submission extends AcceptedRequest {
  readonly readers: ConversationReaders;
  /** The prompt, preceded by the mentions of delegates that it does not name itself. */
  readonly executionPrompt: string;
  readonly model: WorkbenchModelSelection | undefined;
  readonly reasoningEffort: WorkbenchReasoningEffort | undefined;
  readonly mcpServerIds: readonly string[];
  readonly delegates: readonly AgentDelegate[];
  readonly participants: readonly AgentDelegate[];
  readonly attachments: readonly ResolvedWorkbenchAttachment[];
  readonly requesterContext: RequesterContext | undefined;
  /** Missing in the cloud, where it can't be reached. */
  readonly personalWikiSearchRoot: string | undefined;
}

export const submittedMessageId = ({
  automationRunId,
  assistantSourceMessageId,
}: WorkbenchRequest): string | undefined =>
  automationRunId === undefined ? assistantSourceMessageId : runMessageId(automationRunId);
