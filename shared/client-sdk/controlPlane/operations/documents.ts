import type { FilePreviewResponse } from "../../files/previewGrant.ts";
import { operation } from "../operation.ts";

const FILES = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/files";

export const documentOperations = {
  /** A grant's URIs may be relative to the API base URL. */
  getFilePreviewV1: operation(
    `GET ${FILES}/{fileId}/preview`,
    "tenantId",
    "workspaceId",
    "fileId",
  ).returns<FilePreviewResponse>(),
  /** As agents read it. Null for a file that has none, or none that can be read. */
  getFileTextV1: operation(`GET ${FILES}/{fileId}/text`, "tenantId", "workspaceId", "fileId").returns<{
    readonly text: string | null;
  }>(),
  /** Resolves the task that a task token belongs to, before the desktop renders pages for it. */
  authorizeTaskDocumentPagesV1: operation(
    `POST ${FILES}/document-pages:authorize`,
    "tenantId",
    "workspaceId",
  ).returns<Record<"tenantId" | "workspaceId" | "attemptId", string>>(),
};
