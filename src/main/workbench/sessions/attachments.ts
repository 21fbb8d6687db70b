import { isWorkbenchAttachmentRelativePath } from "@corvane/client-sdk/files/attachmentFiles.ts";
import { isBareFileName, isMediaType, relativeFilePath } from "@corvane/client-sdk/files/paths.ts";
import { isUuid, present, textOf } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import {
  boundedInteger,
  boundedString,
  invalidSession,
  list,
  optional,
  record,
  unique,
} from "./storedValues.ts";

const isSha256 = textOf(/^[0-9a-f]{64}$/);

function fileName(value: unknown): string {
  const name = boundedString(value, 255);
  return isBareFileName(name) ? name : invalidSession();
}

function mediaType(value: unknown): string {
  const type = boundedString(value, 255);
  return isMediaType(type) ? type : invalidSession();
}

function parseAttachment(value: unknown): WorkbenchMessageAttachment {
  const members = record(value);
  const { id, sourcePath, sourceSha256 } = members;
  const name = fileName(members["name"]);
  return present({
    id: isUuid(id) ? id : invalidSession(),
    mediaType: mediaType(members["mediaType"]),
    name,
    size: boundedInteger(members["size"], 0),
    path: optional(
      members["path"],
      // Records from Windows are read on every system.
      (path) => relativeFilePath(boundedString(path, 4096), "win32") ?? invalidSession(),
    ),
    sourcePath: isWorkbenchAttachmentRelativePath(sourcePath, name) ? sourcePath : undefined,
    sourceSha256: isSha256(sourceSha256) ? sourceSha256 : undefined,
    relativePath: optional(members["relativePath"], (path) =>
      isWorkbenchAttachmentRelativePath(path, name) ? path : invalidSession(),
    ),
  });
}

export const parseStoredAttachments = (value: unknown): readonly WorkbenchMessageAttachment[] =>
  unique(list(value).map(parseAttachment));
