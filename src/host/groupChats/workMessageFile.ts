import { readFile, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";

/** A file of the session's own folder, for a message that an agent writes. Links can't lead out of it. */
export async function readWorkMessageAttachment(
  directory: string,
  requestedPath: string,
): Promise<MessageAttachment> {
  const root = await realpath(directory);
  const file = await realpath(path.resolve(root, requestedPath));
  const relative = path.relative(root, file);
  if (relative === "" || path.isAbsolute(relative) || /^\.\.(?:[\\/]|$)/.test(relative))
    throw new Error("WORKBENCH_RESOURCE_SCOPE_DENIED");
  if (!(await stat(file)).isFile()) throw new Error("WORK_MESSAGE_ATTACHMENT_FILE_REQUIRED");
  return {
    fileName: path.basename(file),
    mediaType: UNKNOWN_MEDIA_TYPE,
    bytes: new Uint8Array(await readFile(file)),
  };
}
