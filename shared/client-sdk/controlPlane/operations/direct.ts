import * as z from "zod/mini";
import { integer, multiline, sha256Hex } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

const avatarUpload = z.lazy(() =>
  z.object({
    fileName: multiline(255),
    mediaType: z.enum(["image/jpeg", "image/png", "image/webp"]),
    length: integer(1, 2 * 1024 * 1024),
    sha256: sha256Hex,
  }),
);
const uploadCommit = z.lazy(() => z.object({ sha256: sha256Hex }));

/** Operations that the host calls by plain HTTP. The control plane serves them, but they are not in the client. */
export const directOperations = {
  readDevelopmentEmailCode: operation("GET /v1/development/email-codes/{challengeId}", "challengeId")
    .returns<{ code: string }>()
    .public(),

  listPersonalInvitations: operation("GET /v1/me/invitations").returns<readonly unknown[]>(),
  acceptPersonalInvitation: operation(
    "POST /v1/me/invitations/{invitationId}/accept",
    "invitationId",
  ).returns<{
    workspaceId: string;
    role: string;
  }>(),
  rejectPersonalInvitation: operation(
    "POST /v1/me/invitations/{invitationId}/reject",
    "invitationId",
  ).returns<{
    id: string;
    state: string;
  }>(),

  authorizeAvatarUpload: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/avatar-uploads:authorize",
    "tenantId",
    "workspaceId",
    body(avatarUpload),
  )
    .role("VIEWER")
    .anyTenant()
    .returns<{ uploadId: string; uploadUri: string }>(),
  commitAvatarUpload: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/avatar-uploads/{uploadId}:commit",
    "tenantId",
    "workspaceId",
    "uploadId",
    body(uploadCommit),
  )
    .role("VIEWER")
    .anyTenant()
    .returns<{ objectId: string; tenantId: string }>(),
};
