import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { resolvePreviewContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { isMediaType } from "@corvane/client-sdk/files/paths.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";

export interface FileStreamInput {
  /** To be shown in its place, not saved. */
  readonly inline: boolean;
  readonly filename?: string;
  /** The comment through which the file is reached. */
  readonly commentId?: string;
  /** The value of a `Range` header. */
  readonly range?: string;
}

/** Files that the control plane keeps, for pages of the application: they have no credentials to read them. */
export function fileStreams(
  client: ControlPlaneClient,
  identity: Pick<DesktopAuthService, "authorizeProfileAvatar" | "authorizeWorkspaceAvatar">,
  baseUrl: string,
) {
  async function streamFile(
    tenantId: string,
    workspaceId: string,
    fileId: string,
    bearer: string,
    { inline }: FileStreamInput,
  ): Promise<Response> {
    const { contentUri } = await client.getFileContentV1(tenantId, workspaceId, fileId, bearer);
    const url = resolvePreviewContentUrl(baseUrl, contentUri);
    if (url === undefined) throw new Error("DESKTOP_WORK_FILE_CONTENT_URI_INVALID");
    // The address is all that it takes.
    const { ok, status, headers, body } = await fetch(url, { cache: "no-store", redirect: "error" });
    if (!ok) {
      await body?.cancel();
      return new Response(null, { status });
    }
    const mediaType = headers.get("Content-Type");
    return new Response(body, {
      headers: {
        "Cache-Control": "private, no-store",
        "Content-Disposition": inline ? "inline" : "attachment",
        "Content-Security-Policy": "default-src 'none'; sandbox",
        "Content-Type": isMediaType(mediaType) ? mediaType : "application/octet-stream",
        "Referrer-Policy": "no-referrer",
        "X-Content-Type-Options": "nosniff",
      },
    });
  }

  /** Pictures lie with the account that uploaded them, and are asked for with that place. */
  const avatarStream =
    (authorize: DesktopAuthService["authorizeProfileAvatar"]) =>
    async (workspaceId: string, tenantId: string, fileId: string, input: FileStreamInput) => {
      const { bearer } = await authorize(workspaceId, tenantId, fileId);
      return streamFile(tenantId, workspaceId, fileId, bearer, input);
    };

  return {
    streamProfileAvatar: avatarStream(identity.authorizeProfileAvatar),
    streamWorkspaceAvatar: avatarStream(identity.authorizeWorkspaceAvatar),
  };
}

export type FileStreams = ReturnType<typeof fileStreams>;
