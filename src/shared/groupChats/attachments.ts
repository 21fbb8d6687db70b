import { argument, type Field } from "../ipc/contract.ts";
import { recordReader, text } from "../ipc/fields.ts";
import { readBytes, readField, refusePayload } from "../ipc/payload.ts";

export interface MessageAttachment {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

/** The control plane decides how large a file may be. */
const readAttachment = recordReader(
  text("fileName"),
  text("mediaType"),
  argument("bytes", (payload, key): Uint8Array => readBytes(payload, key, false, Infinity)),
);

export function readMessageAttachments(payload: unknown, maximum = Infinity): readonly MessageAttachment[] {
  const files = readField(payload, "attachments");
  if (!Array.isArray(files) || files.length > maximum) return refusePayload();
  return Array.from(files, (file) => readAttachment(file));
}

/** Only the three fields are sent, with a copy of the bytes, so that the page keeps its own. */
export const messageAttachments: Field<"attachments", readonly MessageAttachment[]> = {
  ...argument("attachments", (payload) => readMessageAttachments(payload)),
  put: (payload, input) =>
    Object.assign(payload, {
      attachments: input.map(({ fileName, mediaType, bytes }) => ({
        fileName,
        mediaType,
        bytes: new Uint8Array(bytes),
      })),
    }),
};
