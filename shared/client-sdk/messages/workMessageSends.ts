import * as z from "zod/mini";
import { MAX_ROOM_MESSAGE_LENGTH } from "../groupChats/records.ts";
import { parse } from "../validation/parse.ts";
import { line, list, multiline, normalizedUuid } from "../validation/schemas.ts";

/** What a worker writes to the chats from a conversation of the workbench. */

export const CORVANE_SEND_WORK_MESSAGE_METHOD = "corvane/session/send_work_message";

/** As a recipient: whoever has the agent at work. */
export const REQUESTER_RECIPIENT = "me";

const MAX_FILES = 20;

const messageFields = () => ({
  /** The name of a group or a colleague, as people read it. */
  recipient: line(200),
  content: multiline(MAX_ROOM_MESSAGE_LENGTH, 1),
});

const inputSchema = z.lazy(() =>
  z.object({
    ...messageFields(),
    employeeId: z.optional(normalizedUuid),
    attachmentPaths: z.optional(list(line(1024), MAX_FILES)),
    /** The digests of the files as the user was shown them. */
    shown: z.optional(list(line(64), MAX_FILES)),
  }),
);
export type WorkMessageSendInput = z.infer<typeof inputSchema>;

export const parseWorkMessageSendInput = (value: unknown): WorkMessageSendInput =>
  parse(inputSchema, value, "WORKBENCH_WORK_MESSAGE_INVALID");

export interface WorkMessageAttachmentReference {
  readonly id: string;
  readonly name: string;
}

/** The message with its files uploaded. One that lacks a file is not sent: its text speaks of them. */
export async function resolveWorkMessageAttachments(
  { attachmentPaths = [], ...message }: Omit<WorkMessageSendInput, "shown">,
  upload: (paths: readonly string[]) => Promise<readonly WorkMessageAttachmentReference[]>,
) {
  const attachments = attachmentPaths.length > 0 ? [...(await upload(attachmentPaths))] : [];
  if (attachments.length !== attachmentPaths.length)
    throw new Error("WORK_MESSAGE_ATTACHMENT_UPLOAD_UNAVAILABLE");
  return { ...message, attachments };
}

export const workMessageSendSchema = z.lazy(() =>
  z.object({
    ...messageFields(),
    employeeId: normalizedUuid,
    attachments: list(z.object({ id: normalizedUuid, name: line(255) }), MAX_FILES),
    /** Files that have not been uploaded yet; the control plane takes none. */
    attachmentPaths: z.optional(list(line(1024), MAX_FILES)),
    idempotencyKey: line(180),
    evaluationId: z.optional(line(128)),
  }),
);
export type WorkMessageSendRequest = z.infer<typeof workMessageSendSchema>;

export const parseWorkMessageSendRequest = (value: unknown): WorkMessageSendRequest =>
  parse(workMessageSendSchema, value, "WORKBENCH_WORK_MESSAGE_INVALID");

const resultSchema = z.lazy(() =>
  z.object({ roomId: normalizedUuid, messageId: normalizedUuid, recipient: z.string() }),
);
export type WorkMessageSendResult = z.infer<typeof resultSchema>;

export const parseWorkMessageSendResult = (value: unknown): WorkMessageSendResult =>
  parse(resultSchema, value, "WORK_MESSAGE_RESPONSE_INVALID");

/** The same message of the same turn is recognised by this, whatever else the agent says of it. */
export const workMessageSendIdentity = ({
  employeeId,
  recipient,
  content,
  attachments,
}: Pick<WorkMessageSendRequest, "employeeId" | "recipient" | "content" | "attachments">): string =>
  JSON.stringify([employeeId, recipient, content, attachments.map(({ id }) => id)]);
