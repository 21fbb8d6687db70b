import { hasControlCharacter } from "../validation/values.ts";

export const MAX_WORKBENCH_ATTACHMENT_BYTES = 100 * 1024 * 1024;
/** Of all attachments of one request together. */
export const MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES = 1024 * 1024 * 1024;

/** Names that Windows takes for devices, whatever follows a dot. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

const isPathSegment = (segment: string) =>
  segment.length >= 1 && segment.length <= 255 && !/[. ]$/.test(segment) && !DEVICE_NAME.test(segment);

/** Whether this is the path, below the folder it was picked from, of an attachment of this name. */
export function isWorkbenchAttachmentRelativePath(value: unknown, name: string): value is string {
  if (typeof value !== "string" || value.length > 4096) return false;
  if (/[\\:]/.test(value) || hasControlCharacter(value)) return false;
  const segments = value.split("/");
  return segments.at(-1) === name && segments.every(isPathSegment);
}
