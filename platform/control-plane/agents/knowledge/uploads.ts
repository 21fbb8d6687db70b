import { KNOWLEDGE_FILE_TYPES, KNOWLEDGE_MEDIA_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import { KNOWLEDGE_SOURCE_MAX_FILE_BYTES } from "@corvane/client-sdk/agents/limits.ts";
import type { UploadGrant, UploadRequest } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { authorizeUpload } from "../../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requireEmployee } from "../access.ts";
import { settingsTable } from "../../storage/settings.ts";
import { FILE_OWNER } from "./store.ts";

export const uploadPolicies = settingsTable({
  name: "knowledge_upload_policies",
  aggregateType: "knowledge_upload_policy",
  conflictCode: "KNOWLEDGE_UPLOAD_POLICY_VERSION_CONFLICT",
  defaults: {
    allowedExtensions: [...KNOWLEDGE_FILE_TYPES.keys()],
    maxFileBytes: KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
    maxFiles: 100,
  },
});

export function normalizeExtensions(extensions: readonly string[]): string[] {
  const normalized = [...new Set(extensions.map((extension) => extension.replace(/^\./, "").toLowerCase()))];
  if (normalized.every((extension) => KNOWLEDGE_FILE_TYPES.has(extension))) return normalized;
  throw new ApiError(422, "KNOWLEDGE_UPLOAD_POLICY_INVALID");
}

export const typeNotAllowed = () => new ApiError(415, "KNOWLEDGE_SOURCE_TYPE_NOT_ALLOWED");

/** The policy goes by media type, since that decides how a file is read. */
export function authorizeUploads(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  employeeId: string,
  files: readonly UploadRequest[],
): UploadGrant[] {
  const { id } = requireEmployee(plane, caller, employeeId, "UPDATE");
  const { allowedExtensions, maxFileBytes, maxFiles } = uploadPolicies.read(
    plane,
    caller,
    caller.workspaceId,
  );
  const isAllowed = (mediaType: string) =>
    KNOWLEDGE_MEDIA_TYPES.includes(mediaType) &&
    allowedExtensions.some((extension) =>
      extension === "xmind"
        ? mediaType.includes(extension)
        : KNOWLEDGE_FILE_TYPES.get(extension) === mediaType,
    );
  if (files.length > maxFiles) throw new ApiError(422, "KNOWLEDGE_SOURCE_TOO_MANY_FILES");
  return plane.transaction(() =>
    files.map((file) => {
      if (!isAllowed(file.mediaType)) throw typeNotAllowed();
      if (file.length > maxFileBytes) throw new ApiError(413, "KNOWLEDGE_SOURCE_FILE_TOO_LARGE");
      return authorizeUpload(plane, caller, { type: FILE_OWNER, id }, file);
    }),
  );
}
