import { operation } from "../operation.ts";

/** Where a file's content can be had for a while, without a login. */
export interface FileContentRecord {
  readonly contentUri: string;
}

export const fileOperations = {
  getFileContentV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/{fileId}/content",
    "tenantId",
    "workspaceId",
    "fileId",
  )
    .anyTenant()
    .returns<FileContentRecord>(),
};
