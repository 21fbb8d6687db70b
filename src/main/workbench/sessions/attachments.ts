import { isWorkbenchAttachmentRelativePath } from "@corvane/client-sdk/attachmentFiles.ts";
import { hasControlCharacter, isUuid, textOf } from "@corvane/client-sdk/values.ts";
import type { WorkbenchMessageAttachment } from "../../../shared/workbench/history.ts";
import {
  boundedInteger,
  boundedString,
  invalidSession,
  list,
  matching,
  optional,
  present,
  record,
  unique,
} from "./storedValues.ts";

const MEDIA_TYPE = /^[a-z\d][\w!#$&^.+-]*\/[a-z\d][\w!#$&^.+-]*$/i;
const isSha256 = textOf(/^[0-9a-f]{64}$/);

function fileName(value: unknown): string {
  const name = boundedString(value, 255);
  const isName = name !== "." && name !== ".." && !/[\\/]/.test(name) && !hasControlCharacter(name);
  return isName ? name : invalidSession();
}

/** Where a file lies below the conversation's directory, and never beside it. */
function relativePath(value: unknown): string {
  const path = boundedString(value, 4096).replaceAll("\\", "/");
  const isInside = !/^[a-z]:\//i.test(path) && path.split("/").every((part) => !/^\.{0,2}$/.test(part));
  return isInside ? path : invalidSession();
}

function parseAttachment(value: unknown): WorkbenchMessageAttachment {
  const members = record(value);
  const { id, sourcePath, sourceSha256 } = members;
  const name = fileName(members["name"]);
  return present({
    id: isUuid(id) ? id : invalidSession(),
    mediaType: matching(boundedString(members["mediaType"], 255), MEDIA_TYPE),
    name,
    size: boundedInteger(members["size"], 0),
    path: optional(members["path"], relativePath),
    sourcePath: isWorkbenchAttachmentRelativePath(sourcePath, name) ? sourcePath : undefined,
    sourceSha256: isSha256(sourceSha256) ? sourceSha256 : undefined,
    relativePath: optional(members["relativePath"], (path) =>
      isWorkbenchAttachmentRelativePath(path, name) ? path : invalidSession(),
    ),
  });
}

export const parseStoredAttachments = (value: unknown): readonly WorkbenchMessageAttachment[] =>
  unique(list(value).map(parseAttachment));
