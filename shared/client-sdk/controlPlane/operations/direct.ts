import { body, operation } from "../operation.ts";

/** What the host asks by plain requests of its own: no client has these, but the control plane answers them. */
export const directOperations = {
  readDevelopmentEmailCode: operation("GET /v1/development/email-codes/{challengeId}", "challengeId")
    .gives<{ code: string }>()
    .open(),

  listPersonalInvitations: operation("GET /v1/me/invitations").gives<readonly unknown[]>(),
  acceptPersonalInvitation: operation("POST /v1/me/invitations/{invitationId}/accept", "invitationId").gives<{
    workspaceId: string;
    role: string;
  }>(),
  rejectPersonalInvitation: operation("POST /v1/me/invitations/{invitationId}/reject", "invitationId").gives<{
    id: string;
    state: string;
  }>(),

  authorizeAvatarUpload: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/avatar-uploads:authorize",
    "tenantId",
    "workspaceId",
    body<{ fileName: string; mediaType: string; length: number; sha256: string }>(),
  ).gives<{ uploadId: string; uploadUri: string }>(),
  commitAvatarUpload: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/avatar-uploads/{uploadId}:commit",
    "tenantId",
    "workspaceId",
    "uploadId",
    body<{ sha256: string }>(),
  ).gives<{ objectId: string; tenantId: string }>(),
};
