import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { fileOperations } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { findAccount } from "../login/accounts.ts";
import { ApiError, controlPlaneModule, requireVersion, type ControlPlane } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { provide } from "../services.ts";
import { deletedContent } from "../storage/deletedContent.ts";
import { removeDeletedContent, removeStaleTemporaries } from "./contentStore.ts";
import {
  authorizeUpload,
  commitUpload,
  contentGrant,
  deleteFile,
  DOWNLOADS_PATH,
  requireReadableFile,
  UPLOADS_PATH,
} from "./fileStore.ts";
import { fileMigrations } from "./migrations.ts";
import { fileOwnerKinds, fileReferences, isFileInUse, isUploader, ownerKind } from "./owners.ts";
import { dropUnshownOrphans, isShown } from "./pictures.ts";
import { requireShowable } from "./pictureSize.ts";
import { receiveUpload, sendDownload } from "./transfers.ts";

const { authorizeAvatarUpload, commitAvatarUpload } = directOperations;

const MEBIBYTE = 1024 * 1024;
const ABANDONED_AFTER_MS = 24 * 60 * 60_000;
const CLEAN_UP_INTERVAL_MS = 5 * 60_000;

/** Removes abandoned uploads and the copies made for previews, and the bytes of deleted files. */
export async function cleanUpFiles(plane: ControlPlane): Promise<void> {
  plane.sql.run`DELETE FROM files
    WHERE (committed = 0 OR owner_type = 'PREVIEW') AND created_at < ${plane.now() - ABANDONED_AFTER_MS}`;
  dropUnshownOrphans(plane);
  await removeDeletedContent(plane);
  // File times come from the system's clock.
  await removeStaleTemporaries(plane, Date.now() - ABANDONED_AFTER_MS);
}

export const files = controlPlaneModule({
  name: "files",
  // SQLite checks all views when a column is dropped, and the pictures' view reads the profiles.
  dependsOn: ["profile"],
  operations: { authorizeAvatarUpload, commitAvatarUpload, ...fileOperations },
  migrations: fileMigrations,
  provides: [
    provide(fileOwnerKinds, () => ({ type: "ACTOR", maxBytes: 200 * MEBIBYTE, canRead: isUploader })),
    provide(fileOwnerKinds, () => ({ type: "PREVIEW", maxBytes: 200 * MEBIBYTE, canRead: isUploader })),
    provide(fileOwnerKinds, (plane) => ({
      type: "AVATAR",
      maxBytes: 2 * MEBIBYTE,
      mediaTypes: ["image/jpeg", "image/png", "image/webp"],
      canRead: () => true,
      onCommit: (_caller, { id }) => requireShowable(plane, id),
    })),
    provide(fileReferences, (plane) => ({ isInUse: ({ id }) => isShown(plane, id) })),
    provide(deletedContent, (plane) => () => removeDeletedContent(plane)),
  ],
  start: (plane) => runPeriodically(CLEAN_UP_INTERVAL_MS, () => cleanUpFiles(plane)),
  rawRoutes: (plane) => ({
    [`PUT ${UPLOADS_PATH}`]: receiveUpload(plane),
    [`GET ${DOWNLOADS_PATH}`]: sendDownload(plane),
  }),
  handlers: (plane) => ({
    /** A picture is stored with the workspace's tenant or with the uploader's. */
    authorizeAvatarUpload: (caller, tenantId, _workspaceId, request) => {
      if (tenantId !== caller.tenantId && tenantId !== findAccount(plane, caller.actorId)?.tenantId) {
        throw new ApiError(404, "TENANT_NOT_FOUND");
      }
      return authorizeUpload(plane, { ...caller, tenantId }, { type: "AVATAR", id: caller.actorId }, request);
    },

    commitAvatarUpload: (caller, _tenantId, _workspaceId, uploadId, { sha256 }) => {
      const { id, tenantId } = commitUpload(plane, caller, uploadId, sha256);
      return { objectId: id, tenantId };
    },

    authorizeChatFileUploadV1: (caller, _tenantId, _workspaceId, { purpose, ...request }) =>
      authorizeUpload(plane, caller, { type: purpose ?? "ACTOR", id: caller.actorId }, request),

    commitWorkItemFileUploadV1: (caller, _tenantId, _workspaceId, uploadId, { sha256 }) =>
      commitUpload(plane, caller, uploadId, sha256),

    getFileContentV1: (caller, tenantId, _workspaceId, fileId) => {
      const file = requireReadableFile(plane, caller, fileId);
      if (tenantId !== caller.tenantId && tenantId !== file.tenantId)
        throw new ApiError(404, "FILE_NOT_FOUND");
      return contentGrant(plane, file);
    },

    deleteFileV1: async (caller, _tenantId, _workspaceId, fileId, expectedVersion) => {
      const file = requireReadableFile(plane, caller, fileId);
      const { canDelete = isUploader, onDelete } = ownerKind(plane, file.ownerType);
      if (!canDelete(caller, file)) throw new ApiError(403, "FILE_ACCESS_DENIED");
      requireVersion(`"${expectedVersion}"`, file.version);
      if (isFileInUse(plane, file)) {
        throw new ApiError(409, "FILE_ATTACHMENT_IN_USE_CONFLICT");
      }
      plane.transaction(() => {
        onDelete?.(caller, file);
        deleteFile(plane, file);
      });
      await removeDeletedContent(plane);
    },
  }),
});
