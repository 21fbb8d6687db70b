/*
 * Changes, opens, compares and deletes the files of a work item through the control plane. Each
 * method first obtains the tenant and bearer from `context`; those that take a version check it
 * before sending a request. Editor and comparison addresses must be admitted by `frames` before
 * they are returned. A deletion first looks for the file where the caller says it belongs.
 */
import type { NamedInput } from "../../../shared/ipc/contract.ts";
import type { workItemAttachmentRequests } from "../../../shared/workItems/attachmentRequests.ts";
import {
  resolveOfficeCompareContentUrl,
  resolveOfficePreviewUrl,
} from "@corvane/client-sdk/documents/officeUrls.ts";
import type { AttachmentCompareSource } from "@corvane/client-sdk/workItems/attachments.ts";
import { workCollaborationErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import { requireVersion } from "../context.ts";
import type { AttachmentOptions } from "./options.ts";

/** Renaming, replacing, editing, comparing and deleting an item's files. */
export function attachmentReferences({
  core: { client, context },
  items,
  frames,
  fetchImpl,
}: AttachmentOptions) {
  // Admission comes first, because `allows` refuses an address that has not been admitted. Asking
  // it afterwards ensures that the returned address is one that the frames will let load.
  async function admitOffice(frameUrl: string, fileId: string, intent: "edit" | "compare"): Promise<string> {
    const url = await frames.admit(frameUrl, fileId, fetchImpl, intent);
    if (url === undefined || !frames.allows(url)) throw new Error("DESKTOP_WORK_FILE_OFFICE_EDITOR_INVALID");
    return url;
  }

  return {
    async mutateAttachmentReference(
      workspaceId: string,
      workItemId: string,
      fileId: string,
      expectedVersion: number,
      name?: string,
      commentId?: string,
      replacementId?: string,
    ): Promise<void> {
      const { tenantId, bearer } = await context(workspaceId, workItemId, fileId, commentId, replacementId);
      requireVersion(expectedVersion);
      // One call carries a new name, a replacement or both; whatever the caller left out stays
      // undefined.
      const mutation = { expectedVersion, name, commentId, replacementId };
      await client.mutateTaskAttachmentReferenceV1(
        tenantId,
        workspaceId,
        workItemId,
        fileId,
        mutation,
        bearer,
      );
    },

    async loadAttachmentVersions(workspaceId: string, workItemId: string, fileId: string) {
      const { tenantId, bearer } = await context(workspaceId, workItemId, fileId);
      return client.listTaskAttachmentVersionsV1(tenantId, workspaceId, workItemId, fileId, bearer);
    },

    async openAttachmentEditor(
      workspaceId: string,
      workItemId: string,
      fileId: string,
      locale: string,
      theme: string,
      commentId?: string,
    ) {
      const { tenantId, bearer } = await context(workspaceId, workItemId, fileId, commentId);
      const request = { locale, theme, commentId };
      // Just the frame address is taken from the grant, and the caller receives the address that
      // admission yields for it.
      const { frameUrl } = await client.taskAttachmentOfficeEditorV1(
        tenantId,
        workspaceId,
        workItemId,
        fileId,
        request,
        bearer,
      );
      return admitOffice(frameUrl, fileId, "edit");
    },

    // The three ids are split off because they travel as separate arguments. The rest is the
    // request itself, for example `{ version: 1, locale: "ja-JP", theme: "light" }`.
    async compareAttachmentSource({
      workspaceId,
      workItemId,
      fileId,
      ...request
    }: NamedInput<
      typeof workItemAttachmentRequests,
      "compareAttachmentSource"
    >): Promise<AttachmentCompareSource> {
      const { commentId, attemptId } = request;
      const { tenantId, bearer } = await context(workspaceId, workItemId, fileId, commentId, attemptId);
      requireVersion(request.version);
      const source = await client.taskAttachmentCompareSourceV1(
        tenantId,
        workspaceId,
        workItemId,
        fileId,
        request,
        bearer,
      );
      const frame = resolveOfficePreviewUrl(source.frameUrl, fileId);
      const content = frame && resolveOfficeCompareContentUrl(source.compareContentUrl, frame.origin, fileId);
      // Both addresses must resolve before admission, so that bad content does not leave a frame
      // admitted.
      if (!frame || !content) throw new Error("DESKTOP_WORK_FILE_COMPARE_SOURCE_INVALID");
      // The spread stands first, so the admitted and resolved addresses replace those of the
      // grant.
      return {
        ...source,
        frameUrl: await admitOffice(frame.href, fileId, "compare"),
        compareContentUrl: content.href,
      };
    },

    async deleteAttachment(
      workspaceId: string,
      workItemId: string,
      fileId: string,
      expectedVersion: number,
      humanRequestId?: string,
    ): Promise<void> {
      const { tenantId, bearer } = await context(workspaceId, workItemId, fileId);
      requireVersion(expectedVersion);
      // A file of a human request is looked up among that request's attachments, other files in
      // the list of the work item.
      const files =
        humanRequestId === undefined
          ? await client.listWorkItemFilesV1(tenantId, workspaceId, workItemId, bearer)
          : (await items.loadExecutionHumanRequest(workspaceId, workItemId, humanRequestId)).attachments;
      // Id and version must match in the same record. If the list holds the file at version 3 and
      // the caller expects 2, nothing is sent for deletion.
      if (!files.some(({ id, version }) => id === fileId && version === expectedVersion))
        throw new Error("DESKTOP_WORK_FILE_SCOPE_DENIED");
      // The version is sent as well, since the file can change between the lookup and this call.
      await client
        .deleteFileV1(tenantId, workspaceId, fileId, expectedVersion, bearer)
        .catch((cause: unknown) => {
          // Just the in-use conflict gets its own code, with the cause kept; other failures pass
          // unchanged.
          const isInUse = workCollaborationErrorKey(cause) === "work.attachments.inUse";
          throw isInUse ? new Error("FILE_ATTACHMENT_IN_USE_CONFLICT", { cause }) : cause;
        });
    },
  };
}
