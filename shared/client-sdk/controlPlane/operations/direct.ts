import { body, operation } from "../operation.ts";

/** What the host asks by plain requests of its own: no client has these, but the control plane answers them. */
export const directOperations = {
  readDevelopmentEmailCode: operation("GET /v1/development/email-codes/{challengeId}", "challengeId")
    .returns<{ code: string }>()
    .open(),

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
    body<{ fileName: string; mediaType: string; length: number; sha256: string }>(),
  ).returns<{ uploadId: string; uploadUri: string }>(),
  commitAvatarUpload: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/files/avatar-uploads/{uploadId}:commit",
    "tenantId",
    "workspaceId",
    "uploadId",
    body<{ sha256: string }>(),
  ).returns<{ objectId: string; tenantId: string }>(),
};
