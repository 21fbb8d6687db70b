/*
 * Serves the files of work items: uploads, renaming, replacing, versions and text previews. It
 * registers two kinds of owner with the file store, one for the item's own attachments and one for
 * files in comments, and both use the item's id as owner id. The store calls the hooks of these
 * kinds when a file is read, committed or deleted. The handlers resolve the item for the caller
 * first and then look for the file among those listed for it, so a file of another item is not
 * found. Replacing a file keeps the earlier one as a version, and these go when the file is
 * deleted.
 */
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import {
  workItemFileOperations,
  type AttachmentMutation,
} from "@corvane/client-sdk/controlPlane/operations/workItemFiles.ts";
import { MAX_WORK_ATTACHMENT_BYTES } from "@corvane/client-sdk/workItems/attachments.ts";
import { authorizeUpload, requireReadableFile, updateFile } from "../../files/fileStore.ts";
import { fileOwnerKinds, fileReferences, isUploader, type FileOwnerKind } from "../../files/owners.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { provide } from "../../services.ts";
import { listItemFiles, mayManageFile } from "../collaboration/commentStore.ts";
import { requireChangeable } from "../requests.ts";
import { COMMENT_FILE_OWNER, WORK_ITEM_FILE_OWNER, workItemRecords, type WorkItem } from "../services.ts";
import { findItem, requireItem, requireWritable } from "../store.ts";
import { announceChange } from "../activity.ts";
import { readTextChunk } from "./textPreview.ts";
import {
  currentFileId,
  deleteEarlierVersions,
  listVersions,
  replaceFile,
  versionReferences,
  versionsTable,
} from "./versions.ts";

function itemFiles(plane: ControlPlane): FileOwnerKind {
  // The item is looked up again for the caller, so this does more than log: a commit or deletion
  // throws here if the item can't be changed at that moment.
  const log = (caller: WorkspaceCaller, file: FileRecord, type: "ATTACHMENT_ADDED" | "ATTACHMENT_REMOVED") =>
    plane
      .service(workItemRecords)
      .log(
        caller,
        requireChangeable(caller, requireWritable(plane, caller, file.ownerId)),
        type,
        file.fileName,
      );
  return {
    type: WORK_ITEM_FILE_OWNER,
    maxBytes: MAX_WORK_ATTACHMENT_BYTES,
    // Whoever can find the item can read its attachments. Files for comments are stricter: this
    // hook lets in their uploader alone.
    canRead: (caller, { ownerId }) => findItem(plane, caller, ownerId) !== undefined,
    canDelete: mayManageFile,
    onCommit: (caller, file) => log(caller, file, "ATTACHMENT_ADDED"),
    onDelete(caller, file) {
      // Logging comes first because it also checks the item. The other way round, earlier versions
      // would be deleted before a refusal.
      log(caller, file, "ATTACHMENT_REMOVED");
      deleteEarlierVersions(plane, file);
    },
  };
}

/**
 * Searching the item's list, rather than the store by id, ties the file to this item and brings
 * the `canManage` and `commentIds` that `mutateFile` relies on.
 */
function requireListedFile(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem, fileId: string) {
  const file = listItemFiles(plane, caller, item).find(({ id }) => id === fileId);
  if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
  return file;
}

/**
 * Renames a file, replaces it, or does both in one request. It has to run in a transaction, since
 * an invalid replacement is noticed only after the new name was written.
 */
function mutateFile(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  fileId: string,
  { expectedVersion, name, commentId, replacementId }: AttachmentMutation,
): void {
  const file = requireListedFile(plane, caller, item, fileId);
  // A request that names a comment must name one that holds the file. Otherwise the answer is the
  // same as for a file that doesn't exist.
  if (commentId !== undefined && !file.commentIds?.includes(commentId))
    throw new ApiError(404, "FILE_NOT_FOUND");
  if (!file.canManage) throw new ApiError(403, "FILE_ACCESS_DENIED");
  if (file.version !== expectedVersion) throw new ApiError(409, "VERSION_CONFLICT");
  // The updated record is kept, so that a replacement below works with the new name and not with
  // the one read before.
  const renamed = name === undefined ? file : updateFile(plane, file, { fileName: name });
  // Without a replacement this is the end: the change is announced but not logged as an added
  // attachment.
  if (replacementId === undefined) return announceChange(plane, item);
  const replacement = requireReadableFile(plane, caller, replacementId);
  // The replacement must have been uploaded to this same item, by the caller. Being able to read a
  // file is not enough to put it in another's place.
  if (replacement.ownerId !== item.id || !isUploader(caller, replacement))
    throw new ApiError(422, "FILE_REPLACEMENT_INVALID");
  replaceFile(plane, item, renamed, replacement);
  plane.service(workItemRecords).log(caller, item, "ATTACHMENT_ADDED", replacement.fileName);
}

export const workItemFiles = controlPlaneModule({
  name: "work-item-files",
  dependsOn: ["work-items", "files"],
  operations: workItemFileOperations,
  migrations: { "create-work-file-versions": versionsTable },
  provides: [
    provide(fileOwnerKinds, itemFiles),
    // Others read it once a comment refers to it.
    provide(fileOwnerKinds, () => ({
      type: COMMENT_FILE_OWNER,
      maxBytes: MAX_WORK_ATTACHMENT_BYTES,
      canRead: isUploader,
    })),
    provide(fileReferences, versionReferences),
  ],
  handlers: (plane) => {
    // The file is looked up first, so that a caller who can't reach it gets the usual 404. Others
    // learn that there is no office editor.
    function noOfficeEditor(
      caller: WorkspaceCaller,
      _tenantId: string,
      _workspaceId: string,
      id: string,
      fileId: string,
    ): never {
      requireListedFile(plane, caller, requireItem(plane, caller, id), fileId);
      throw new ApiError(501, "OFFICE_EDITOR_UNAVAILABLE");
    }
    return {
      authorizeWorkItemFileUploadV1: (caller, _tenantId, _workspaceId, id, { purpose, ...request }) => {
        // Any `purpose` makes it a file for a comment, which the item doesn't log as an
        // attachment. The id comes from the writable item, so the upload is refused before
        // anything is authorized.
        const owner = {
          type: purpose ? COMMENT_FILE_OWNER : WORK_ITEM_FILE_OWNER,
          id: requireWritable(plane, caller, id).id,
        };
        return authorizeUpload(plane, caller, owner, request);
      },
      mutateTaskAttachmentReferenceV1: (caller, _tenantId, _workspaceId, id, fileId, mutation) =>
        plane.transaction(() =>
          mutateFile(
            plane,
            caller,
            requireChangeable(caller, requireWritable(plane, caller, id)),
            fileId,
            mutation,
          ),
        ),
      listTaskAttachmentVersionsV1: (caller, _tenantId, _workspaceId, id, fileId) => {
        const item = requireItem(plane, caller, id);
        // An id from an earlier version is first turned into that of the current file, as the
        // earlier one may no longer be listed.
        const file = requireListedFile(plane, caller, item, currentFileId(plane, fileId));
        return {
          items: listVersions(plane, caller, item, file),
          hasOfficeEditor: false,
        };
      },
      taskAttachmentOfficeEditorV1: noOfficeEditor,
      taskAttachmentCompareSourceV1: noOfficeEditor,
      getFileTextPreviewV1: (caller, _tenantId, _workspaceId, fileId, offset, sha256) => {
        const file = requireReadableFile(plane, caller, fileId);
        // A preview is read in several requests. With the hash from the first chunk, a client is
        // told if the content has changed, instead of joining parts of two contents.
        if (sha256 && sha256 !== file.sha256) throw new ApiError(409, "FILE_TEXT_PREVIEW_CHANGED");
        // The offset arrives as text. What isn't a number becomes `NaN`, which `readTextChunk` has
        // to refuse.
        return readTextChunk(plane, file, Number(offset));
      },
    };
  },
});
