/*
 * Describes the request that copies a message to the clipboard as structured content, plain text
 * and HTML. Reading it ties two arguments together: the content's scope must match the
 * `workspaceId` that stands beside `input` in the payload.
 */
import {
  parseWorkMessageClipboardContent,
  type WorkMessageClipboardContent,
} from "@corvane/client-sdk/messages/clipboardContent.ts";
import { isSameId, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { text, type Field } from "../ipc/fields.ts";
import { request, requestGroup } from "../ipc/contract.ts";
import { assertExactKeys, readField, readRecord, readString, refusePayload } from "../ipc/payload.ts";

export interface WorkMessageCopy {
  readonly content: WorkMessageClipboardContent;
  readonly text: string;
  readonly html: string;
}

/** "internal-attachments" when files were left off the clipboard. */
export type WorkMessageCopyResult = "complete" | "internal-attachments";

/** A page can only copy files of the workspace that it names. */
function readContent(payload: unknown): WorkMessageClipboardContent {
  const input = readRecord(readField(payload, "input"));
  assertExactKeys(input, ["content", "text", "html"]);
  const content = parseWorkMessageClipboardContent(input["content"]);
  // This is read from the payload, not from `input`, which is why the function is given the whole
  // payload.
  const workspaceId = readString(payload, "workspaceId");
  return isUuid(workspaceId) && isSameId(content.scope, workspaceId) ? content : refusePayload();
}

const copyInput: Field<"input", WorkMessageCopy> = {
  key: "input",
  required: ["input"],
  put: (payload, input) => Object.assign(payload, { input }),
  // `readContent` runs first and refuses an `input` with other keys than the three, so `text` and
  // `html` are read from a record whose keys are already checked.
  take(payload) {
    const input = readField(payload, "input");
    return {
      content: readContent(payload),
      text: readString(input, "text"),
      html: readString(input, "html"),
    };
  },
};

export const groupChatClipboardRequests = requestGroup("groupChats", {
  copyMessage: request(text("workspaceId"), copyInput).returns<WorkMessageCopyResult>(),
});
