import { hash } from "node:crypto";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { fileOperations } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { findAccount } from "../login/accounts.ts";
import { newId } from "../ids.ts";
import { controlPlaneModule, ApiError, type Caller, type ControlPlane } from "../module.ts";
import { readContent } from "../server/readContent.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { pictureMigration } from "./pictures.ts";
import { requireSignature, signedAddress } from "./signedAddress.ts";

/**
 * Files come in three steps: somebody says what will come, sends it to the address that this gives, and
 * confirms it. Only then does the file exist for others.
 */
const migration = `
  CREATE TABLE files (
    id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    workspace_id TEXT REFERENCES workspaces ON DELETE SET NULL,
    uploaded_by TEXT REFERENCES accounts ON DELETE SET NULL,
    file_name TEXT NOT NULL,
    media_type TEXT NOT NULL,
    length INTEGER NOT NULL,
    sha256 TEXT NOT NULL,
    committed INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    content BLOB
  ) STRICT;
  CREATE INDEX files_of_workspace ON files (workspace_id);
  CREATE INDEX files_of_account ON files (uploaded_by);
  CREATE INDEX files_in_transfer ON files (created_at) WHERE committed = 0`;

const { authorizeAvatarUpload, commitAvatarUpload } = directOperations;

const ABANDONED_MS = 24 * 60 * 60_000;
const UPLOADS = "/v1/files/uploads/";
const DOWNLOADS = "/v1/files/downloads/";

/** Files lie with the tenant of their workspace or with that of whoever uploads them. */
function requireUploadPlace(
  plane: ControlPlane,
  caller: Caller,
  tenantId: string,
  workspaceId: string,
): void {
  const membership = requireMembership(plane, caller, workspaceId);
  const tenants = [membership.tenantId, findAccount(plane, caller.actorId)?.tenantId];
  if (!tenants.includes(tenantId)) throw new ApiError(404, "TENANT_NOT_FOUND");
}

const fileIdIn = ({ pathname }: URL) => pathname.split("/")[4] ?? "";

export const files = controlPlaneModule({
  name: "files",
  operations: { authorizeAvatarUpload, commitAvatarUpload, ...fileOperations },
  migrations: { "create-files": migration, "create-pictures-view": pictureMigration },
  handlers: (plane) => {
    const { sql, now } = plane;
    return {
      authorizeAvatarUpload: (caller, tenantId, workspaceId, file) => {
        requireUploadPlace(plane, caller, tenantId, workspaceId);
        sql.run`DELETE FROM files WHERE committed = 0 AND created_at < ${now() - ABANDONED_MS}`;
        const uploadId = newId();
        sql.run`INSERT INTO files
            (id, tenant_id, workspace_id, uploaded_by, file_name, media_type, length, sha256, created_at)
          VALUES (${uploadId}, ${tenantId}, ${workspaceId}, ${caller.actorId},
            ${file.fileName}, ${file.mediaType}, ${file.length}, ${file.sha256}, ${now()})`;
        return { uploadId, uploadUri: signedAddress(`${UPLOADS}${uploadId}/content`, now()) };
      },

      commitAvatarUpload: (caller, tenantId, workspaceId, uploadId, { sha256 }) => {
        const { changes } = sql.run`UPDATE files SET committed = 1
          WHERE id = ${uploadId} AND tenant_id = ${tenantId} AND workspace_id = ${workspaceId}
            AND uploaded_by = ${caller.actorId} AND sha256 = ${sha256} AND content IS NOT NULL`;
        if (changes === 0) throw new ApiError(409, "FILE_UPLOAD_INCOMPLETE");
        return { objectId: uploadId, tenantId };
      },

      /** Members see what was uploaded where they work, and with which pictures others are seen there. */
      getFileContentV1: (caller, tenantId, workspaceId, fileId) => {
        const { tenantId: home } = requireMembership(plane, caller, workspaceId);
        const file = sql.get`SELECT 1 FROM files
          WHERE id = ${fileId} AND committed = 1 AND ${tenantId} IN (tenant_id, ${home}) AND (
            workspace_id = ${workspaceId}
            OR id IN (SELECT file_id FROM shown_pictures WHERE workspace_id = ${workspaceId}))`;
        if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
        return { contentUri: signedAddress(`${DOWNLOADS}${fileId}/content`, now()) };
      },
    };
  },

  rawRoutes: ({ sql, now }) => ({
    [`PUT ${UPLOADS}`]: async (address, request, response) => {
      requireSignature(address, now());
      const id = fileIdIn(address);
      const file = sql.get`SELECT length, sha256 FROM files WHERE id = ${id} AND committed = 0`;
      if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
      const content = await readContent(request, file["length"] as number);
      if (content.length !== file["length"] || hash("sha256", content) !== file["sha256"]) {
        throw new ApiError(422, "FILE_CONTENT_CHANGED");
      }
      sql.run`UPDATE files SET content = ${content} WHERE id = ${id} AND committed = 0`;
      response.writeHead(204).end();
    },

    [`GET ${DOWNLOADS}`]: async (address, _request, response) => {
      requireSignature(address, now());
      const file = sql.get`SELECT media_type, content FROM files
        WHERE id = ${fileIdIn(address)} AND committed = 1`;
      if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
      const content = file["content"] as Uint8Array;
      response.writeHead(200, {
        "Content-Type": file["media_type"] as string,
        "Content-Length": content.length,
        "Cache-Control": "private, no-store",
        "X-Content-Type-Options": "nosniff",
      });
      response.end(content);
    },
  }),
});
