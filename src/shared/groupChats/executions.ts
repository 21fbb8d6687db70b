import type { MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import type { MessageExecutionRecord, ObserverExecution } from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  assertExactKeys,
  readNonNegativeInteger,
  readRecord,
  readString,
  readStringArrayWithoutCountLimit,
  refusePayload,
} from "../ipc/payload.ts";
import { readWorkbenchAttachmentFiles } from "../workbench/payloads.ts";
import type { WorkbenchByteFile } from "../workbench/files.ts";

const MAX_ANSWER_ATTACHMENTS = 20;

/** What the sender of a message does with the work that it started. */
export type MessageExecutionCommand =
  | { readonly action: "list" }
  | { readonly action: "recover"; readonly sourceMessageId: string }
  | { readonly action: "show"; readonly sourceMessageId: string }
  | { readonly action: "stop" | "pickAttachments"; readonly sourceMessageId: string }
  | {
      readonly action: "answer";
      readonly sourceMessageId: string;
      readonly text: string;
      /** What the user has typed of it. */
      readonly userText: string;
      readonly attachmentIds?: readonly string[];
    }
  | {
      readonly action: "answerMemoryOffer";
      readonly sourceMessageId: string;
      readonly sourceSequence: number;
      readonly statements: readonly string[];
    }
  | {
      readonly action: "stageAttachments";
      readonly sourceMessageId: string;
      readonly files: readonly WorkbenchByteFile[];
    }
  | {
      readonly action: "permission";
      readonly sourceMessageId: string;
      readonly requestId: string;
      readonly optionId: string;
    }
  | {
      readonly action: "preview" | "save" | "open";
      readonly sourceMessageId: string;
      readonly path: string;
    };

/** A run as its room shows it. Lists hold details only of those under way; "show" returns one whole. */
export interface MessageExecutionView {
  readonly sourceMessageId: string;
  readonly actorId: string;
  readonly revision: number;
  readonly state: string;
  readonly isAway?: boolean;
  /** It begins once an earlier one of the same sender has ended. */
  readonly isQueued?: boolean | undefined;
  /** Without its history. */
  readonly session?: StoredWorkbenchSession | undefined;
  /** What belongs to this message. Long results of tools are cut. */
  readonly history?: readonly StructuredHistoryEntry[] | undefined;
  readonly permissions?: readonly WorkbenchPermissionRequest[] | undefined;
  readonly deliveryError?: string | undefined;
  /** Why the sender's own run could not begin. */
  readonly failure?: string | undefined;
  readonly recoverable?: boolean | undefined;
  /** Only for the message's sender, on the computer that has answered it. */
  readonly memoryOffers?: readonly MemoryOffer[] | undefined;
  /** Another member's. */
  readonly observerExecution?: ObserverExecution | undefined;
}

/** What lists tell of every run. */
export const executionView = ({
  sourceMessageId,
  actorId,
  revision,
  state,
  isAway,
}: MessageExecutionRecord): MessageExecutionView => ({
  sourceMessageId,
  actorId,
  revision,
  state,
  ...(isAway && { isAway }),
});

/** The strings that each action takes besides the source message. */
const TEXTS: Readonly<Record<MessageExecutionCommand["action"], readonly string[]>> = {
  list: [],
  show: [],
  stop: [],
  recover: [],
  pickAttachments: [],
  stageAttachments: [],
  answer: ["text", "userText"],
  permission: ["requestId", "optionId"],
  answerMemoryOffer: [],
  preview: ["path"],
  save: ["path"],
  open: ["path"],
};

export function readMessageExecutionCommand(value: unknown): MessageExecutionCommand {
  const command = readRecord(value);
  const action = readString(command, "action") as MessageExecutionCommand["action"];
  if (!Object.hasOwn(TEXTS, action)) refusePayload();
  const texts = action === "list" ? [] : ["sourceMessageId", ...TEXTS[action]];
  const withAttachments = action === "answer" && Object.hasOwn(command, "attachmentIds");
  assertExactKeys(command, [
    "action",
    ...texts,
    ...(action === "stageAttachments" ? ["files"] : []),
    ...(action === "answerMemoryOffer" ? ["sourceSequence", "statements"] : []),
    ...(withAttachments ? ["attachmentIds"] : []),
  ]);
  for (const key of texts) readString(command, key);
  if (action === "answerMemoryOffer") {
    readNonNegativeInteger(command, "sourceSequence");
    readStringArrayWithoutCountLimit(command, "statements");
  }
  const ids = command["attachmentIds"];
  if (withAttachments && !(isTextList(ids) && ids.length <= MAX_ANSWER_ATTACHMENTS)) refusePayload();
  return (
    action === "stageAttachments"
      ? { ...command, files: readWorkbenchAttachmentFiles(command["files"]) }
      : command
  ) as MessageExecutionCommand;
}
