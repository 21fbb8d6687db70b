import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { body, header, operation, unparsedBody } from "../operation.ts";
import { uploadCommit, uploadRequest, type UploadGrant } from "./files.ts";

/**
 * The first two are summarized as they are. The content of the others is a whole prompt, which asks for a
 * JSON object; the summary is that object's text.
 */
export const CONTENT_SUMMARY_MODES = [
  "GROUP_CHAT",
  "WORK_PROGRESS",
  "TODAY_FACTS",
  "TODAY_BRIEF",
  "TODAY_PROFILE",
  "TODAY_DIARY",
] as const;

const contentSummaryRequest = z.lazy(() =>
  z.object({
    mode: z.enum(CONTENT_SUMMARY_MODES),
    locale: z.enum(supportedLocales),
    content: z.string().check(z.regex(/\S/)),
  }),
);
export type ContentSummaryRequest = z.infer<typeof contentSummaryRequest>;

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

  generateContentSummary: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/content-summaries:generate",
    "tenantId",
    "workspaceId",
    body(contentSummaryRequest),
  )
    .role("VIEWER")
    .returns<{ readonly summary: string }>(),
};
