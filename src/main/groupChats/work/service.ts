import { isRecord, isString, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type {
  TaskProposal,
  TaskShareInput,
  TaskSharePage,
  TaskShareQuery,
  TaskShareResult,
  TaskSuggestion,
  WorkMessagePromptRequest,
} from "@corvane/client-sdk/groupChats/work.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { loadOrchestrationEntryInput } from "@corvane/client-sdk/orchestrations/client.ts";
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { timesForModels } from "@corvane/client-sdk/schedules/day.ts";
import { isSettledExecution } from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  parseWorkMessageSendRequest,
  parseWorkMessageSendResult,
  type WorkMessageAttachmentReference,
  type WorkMessageSendRequest,
  type WorkMessageSendResult,
} from "@corvane/client-sdk/messages/workMessageSends.ts";
import type { MessageAttachment } from "../../../shared/groupChats/attachments.ts";
import { executionView, type MessageExecutionCommand } from "../../../shared/groupChats/executions.ts";
import { prepareDesensitizationFiles } from "../../desensitization/gateway.ts";

import { groupChatCode, requireId, type GroupChatContext } from "../context.ts";
import { uploadAttachment } from "../files.ts";
import type { GroupChatWorkService } from "../requests.ts";
import { startCollaboration, stopCollaboration, type CollaborationInput } from "./collaborations.ts";
import { desktopExecutionRequest, ownedContext } from "./transport.ts";

const isAssigneeId = (id: unknown): id is string => isString(id) && /^[0-9a-f-]{36}$/i.test(id);

interface SummarisedMessage {
  readonly senderName: string;
  readonly content: string;
  readonly createdAt: string;
}

/** One line for each message; names and texts stay apart, whatever they hold. */
const workMessageSummaryContent = (
  messages: readonly SummarisedMessage[],
  timeOf = timesForModels(),
): string =>
  messages
    .filter(({ content }) => content.trim() !== "")
    .map(({ senderName, content, createdAt }) =>
      JSON.stringify({ at: timeOf(createdAt), from: senderName, text: content }),
    )
    .join("\n");

async function withUpdateCode(request: Promise<void>): Promise<void> {
  try {
    await request;
  } catch (failure) {
    if (!(failure instanceof ControlPlaneFailure) || failure.status === undefined) throw failure;
    throw new Error(`DESKTOP_TASK_SUGGESTION_UPDATE_FAILED:${failure.status}`, { cause: failure });
  }
}

/** Agents at work in rooms, and the work that comes out of the talk there. */
export class DesktopGroupChatWorkService implements GroupChatWorkService {
  readonly #core: GroupChatContext;

  constructor(core: GroupChatContext) {
    this.#core = core;
  }

  async execution(workspaceId: string, roomId: string, command: MessageExecutionCommand): Promise<unknown> {
    requireId(roomId, "ID_INVALID");
    const { api, tenantId, actorId } = await this.#core.context(workspaceId);
    const { messageWorkbench } = this.#core;
    if (!messageWorkbench) return { executions: [] };
    const records = await desktopExecutionRequest(api.listMessageExecutionsV1(roomId));
    const owner = { tenantId, workspaceId, actorId };
    if (command.action === "list") {
      // Without anything to follow, the agent runtime needn't be loaded.
      const isQuiet = records.every(
        (record) =>
          isSettledExecution(record.state) && !(record.actorId === actorId && record.state === "failed"),
      );
      if (isQuiet && !messageWorkbench.current) return { executions: records.map(executionView) };
      return { executions: await (await messageWorkbench.load()).views(owner, roomId, records) };
    }
    const record = records.find(({ sourceMessageId }) => sourceMessageId === command.sourceMessageId);
    // Everybody may look at a run, and only its sender may touch it.
    if (!record || (record.actorId !== actorId && command.action !== "show"))
      throw new Error("WORKBENCH_RESUME_SCOPE_DENIED");
    return (await messageWorkbench.load()).control(owner, roomId, record, command);
  }

  startCollaboration(workspaceId: string, roomId: string, input: CollaborationInput): Promise<void> {
    return startCollaboration(this.#core, workspaceId, roomId, input);
  }

  stopCollaboration(workspaceId: string, roomId: string, sourceMessageId: string): Promise<void> {
    return stopCollaboration(this.#core, workspaceId, roomId, sourceMessageId);
  }

  async loadOrchestrationEntryInput(
    workspaceId: string,
    orchestrationId: string,
  ): Promise<OrchestrationEntryForm> {
    if (!isUuid(orchestrationId)) throw new Error("DESKTOP_ORCHESTRATION_ID_INVALID");
    const { tenantId, bearer: bearerCredential } = await this.#core.context(workspaceId);
    const { baseUrl: endpoint, fetchImpl } = this.#core;
    return loadOrchestrationEntryInput(tenantId, workspaceId, orchestrationId, {
      endpoint,
      bearerCredential,
      fetchImpl,
    });
  }

  async summarizeUnread(
    workspaceId: string,
    locale: Locale,
    messages: readonly SummarisedMessage[],
    mode: "GROUP_CHAT" | "WORK_PROGRESS" = "GROUP_CHAT",
  ): Promise<string> {
    const { tenantId, bearer } = await this.#core.context(workspaceId);
    const content = workMessageSummaryContent(messages);
    if (content === "") throw new Error(groupChatCode("SUMMARY_INVALID"));
    const { baseUrl, fetchImpl } = this.#core;
    const client = createOperationClient(
      { generateContentSummary: directOperations.generateContentSummary },
      { baseUrl, surface: "desktop", fetch: fetchImpl },
    );
    const request = { content, locale, mode };
    const reply: unknown = await client
      .generateContentSummary(tenantId, workspaceId, request, bearer)
      .catch((cause: unknown) => {
        throw new Error(groupChatCode("SUMMARY_FAILED"), { cause });
      });
    const summary = isRecord(reply) && isString(reply["summary"]) ? reply["summary"].trim() : "";
    if (summary === "") throw new Error(groupChatCode("SUMMARY_FAILED"));
    return summary;
  }

  async suggestPrompt(workspaceId: string, request: WorkMessagePromptRequest): Promise<string | null> {
    const { api } = await this.#core.context(workspaceId);
    return (await api.suggestWorkMessagePromptV1(request)).prompt;
  }

  async suggestTasks(workspaceId: string, roomId: string): Promise<readonly TaskSuggestion[]> {
    requireId(roomId, "ID_INVALID");
    const { api } = await this.#core.context(workspaceId);
    return (await api.suggestRoomTasksV1(roomId)).items;
  }

  async ignoreTaskSuggestion(workspaceId: string, roomId: string, sourceMessageId: string): Promise<void> {
    const { api } = await this.#messageContext(workspaceId, roomId, sourceMessageId);
    return withUpdateCode(api.ignoreTaskSuggestionV1(roomId, sourceMessageId));
  }

  async markTaskCreated(
    workspaceId: string,
    roomId: string,
    sourceMessageId: string,
    workItemId: string,
  ): Promise<void> {
    if (!isUuid(workItemId)) throw new Error("DESKTOP_TASK_ID_INVALID");
    const { api } = await this.#messageContext(workspaceId, roomId, sourceMessageId);
    return withUpdateCode(api.markTaskCreatedV1(roomId, sourceMessageId, { workItemId }));
  }

  /** Nothing when no proposal comes: the form then opens empty. */
  async prepareTask(
    workspaceId: string,
    roomId: string,
    sourceMessageId: string,
  ): Promise<TaskProposal | undefined> {
    const { api } = await this.#messageContext(workspaceId, roomId, sourceMessageId);
    const proposal: unknown = await api
      .proposeRoomTaskV1(roomId, { sourceMessageId })
      .catch((failure: unknown) => {
        if (failure instanceof ControlPlaneFailure && failure.status !== undefined) return undefined;
        throw failure;
      });
    if (!isRecord(proposal) || proposal["sourceMessageId"] !== sourceMessageId) return undefined;
    const { title, description, assigneeId } = proposal;
    if (!isString(title) || !isString(description)) return undefined;
    return present({
      sourceMessageId,
      title,
      description,
      assigneeId: isAssigneeId(assigneeId) ? assigneeId : undefined,
    });
  }

  async taskShareRecipients(workspaceId: string, query: TaskShareQuery): Promise<TaskSharePage> {
    const { api } = await this.#core.context(workspaceId);
    return api.listTaskShareRecipientsV1(query);
  }

  async shareTask(workspaceId: string, input: TaskShareInput): Promise<TaskShareResult> {
    const { api, actorId } = await this.#core.context(workspaceId);
    const state = await this.#core.identity.status();
    const isCurrent =
      state.authenticated &&
      state.actorId === actorId &&
      state.currentWorkspaceId === workspaceId &&
      state.workspaces.some(({ id, slug }) => id === workspaceId && slug === input.workspaceSlug);
    if (!isCurrent) throw new Error("WORK_MESSAGE_TASK_SCOPE_INVALID");
    return api.shareWorkItemTaskV1(input);
  }

  async uploadWorkMessageAttachment(
    _workspaceId: string,
    owner: WorkbenchOwnerScope,
    file: MessageAttachment,
  ): Promise<WorkMessageAttachmentReference> {
    const scope = await ownedContext(this.#core, owner);
    const [prepared] = await prepareDesensitizationFiles(scope.workspaceId, [file]);
    if (!prepared) throw new Error("WORK_MESSAGE_ATTACHMENT_UPLOAD_FAILED");
    const { id } = await uploadAttachment(this.#core, scope, prepared);
    return { id, name: prepared.fileName };
  }

  async sendWorkMessage(
    _workspaceId: string,
    owner: WorkbenchOwnerScope,
    given: WorkMessageSendRequest,
  ): Promise<WorkMessageSendResult> {
    const { api } = await ownedContext(this.#core, owner);
    const { attachmentPaths = [], ...request } = parseWorkMessageSendRequest(given);
    if (attachmentPaths.length > 0) throw new Error("WORK_MESSAGE_ATTACHMENT_UPLOAD_REQUIRED");
    const result: unknown = await api.sendEmployeeMessageV1(request).catch((failure: unknown) => {
      if (!(failure instanceof ControlPlaneFailure) || failure.status === undefined) throw failure;
      const code = /^[A-Z0-9_]+$/.test(failure.code) ? failure.code : "WORK_MESSAGE_SEND_FAILED";
      throw new Error(`${code}:${failure.status}`, { cause: failure });
    });
    return parseWorkMessageSendResult(result);
  }

  #messageContext(workspaceId: string, roomId: string, sourceMessageId: string) {
    requireId(roomId, "ID_INVALID");
    requireId(sourceMessageId, "MESSAGE_ID_INVALID");
    return this.#core.context(workspaceId);
  }
}
