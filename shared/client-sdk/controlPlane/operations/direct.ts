import { body, header, operation, unparsedBody } from "../operation.ts";
import { uploadCommit, uploadRequest, type UploadGrant } from "./files.ts";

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
    body(uploadRequest),
  )
    .role("VIEWER")
    .anyTenant()
    .returns<UploadGrant>(),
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

  /** Responds with the Office Open XML counterpart of a binary office file. */
  convertOfficeFile: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/office-conversions:convert",
    "tenantId",
    "workspaceId",
    header("Content-Type"),
    header("Accept"),
    unparsedBody,
  )
    .role("VIEWER")
    .maxBody(20 * 1024 * 1024),
};
