import type { ReplyEvaluationRequest } from "@corvane/client-sdk/controlPlane/operations/agentRuns.ts";
import type {
  MessageExecutionRecord,
  MessageExecutionUpdate,
} from "@corvane/client-sdk/groupChats/executions.ts";
import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { MessageAttachment } from "../../../shared/groupChats/attachments.ts";
import type { MessageWorkbenchFiles, MessageWorkbenchSetup } from "../ports.ts";
import type { MessageInstruction, MessageJob } from "./binding.ts";

/** The way to the room. While the owner is in another workspace, it is open only to what runs `asOwner`. */
export interface MessageTransport {
  instruct(job: MessageJob): Promise<MessageInstruction>;
  /** The bytes of a file that the room has. */
  download(owner: WorkbenchOwnerScope, file: RoomAttachment): Promise<MessageAttachment>;
  upload(owner: WorkbenchOwnerScope, file: MessageAttachment): Promise<string>;
  /** Whether a digital employee may say that. */
  passes(owner: WorkbenchOwnerScope, employeeId: string, reply: ReplyEvaluationRequest): Promise<boolean>;
  update(
    owner: WorkbenchOwnerScope,
    roomId: string,
    sourceMessageId: string,
    update: MessageExecutionUpdate,
  ): Promise<MessageExecutionRecord>;
  /** One record with its snapshot. */
  read(owner: WorkbenchOwnerScope, roomId: string, sourceMessageId: string): Promise<MessageExecutionRecord>;
}

export interface RoomWorkbenchSetup extends MessageWorkbenchSetup {
  readonly files: MessageWorkbenchFiles;
  readonly transport: MessageTransport;
  /** Does it in the owner's workspace, also while they are in another one. */
  readonly asOwner: <Result>(owner: WorkbenchOwnerScope, action: () => Promise<Result>) => Promise<Result>;
}
