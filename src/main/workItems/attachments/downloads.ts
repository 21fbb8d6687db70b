/*
 * Hands stored files to the save port, as a download or as an HTML page to open. A download
 * obtains a grant, fetches the granted address and passes the response on with its body unread. A
 * page comes from the shared streams instead, which already put the confining headers on it.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { attachmentResponseName } from "@corvane/client-sdk/files/attachmentResponses.ts";
import { discard, fileContent } from "./fileContent.ts";
import type { AttachmentOptions } from "./options.ts";
import type { AttachmentStreams } from "./streams.ts";

const UNAVAILABLE = "DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE";
const FAILED = "DESKTOP_ATTACHMENT_DOWNLOAD_FAILED";

export function attachmentDownloads(
  { core: { client, context }, baseUrl, fetchImpl, savePort }: AttachmentOptions,
  streams: AttachmentStreams,
) {
  const files = fileContent(client, baseUrl, fetchImpl);
  return {
    async saveAttachment(
      workspaceId: string,
      fileId: string,
      filename: string,
      commentId?: string,
    ): Promise<boolean> {
      try {
        const call = await context(workspaceId, fileId);
        const response = await files.fetchGranted(
          await files.contentUri(call, fileId, commentId),
          UNAVAILABLE,
        );
        // A missing body is a failure even with status 200, and ends as FAILED because 200 is not
        // in the list; a 404 ends as UNAVAILABLE.
        if (!response.ok || !response.body) {
          discard(response);
          throw new Error([401, 403, 404].includes(response.status) ? UNAVAILABLE : FAILED);
        }
        return await savePort.save(
          attachmentResponseName(response.headers.get("Content-Disposition"), filename),
          response,
        );
      } catch (cause) {
        // Codes of this family pass unchanged. Other failures, such as a broken connection, get
        // the general code and keep their cause.
        throw failureText(cause).startsWith("DESKTOP_ATTACHMENT_") ? cause : new Error(FAILED, { cause });
      }
    },

    async openHtmlAttachment(workspaceId: string, fileId: string, filename: string): Promise<void> {
      const name = sanitizeAttachmentName(filename);
      if (!/\.html?$/i.test(name)) throw new Error(UNAVAILABLE);
      const response = await streams.streamAttachmentWebPreview(workspaceId, fileId, name);
      // A pending preview answers 202, which `ok` would accept, so the status is compared exactly.
      if (response.status !== 200 || !response.body) throw new Error(UNAVAILABLE);
      await savePort.openHtml(name, response);
    },
  };
}
