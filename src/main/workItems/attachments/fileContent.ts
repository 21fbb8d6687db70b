import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { resolvePreviewContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { parseFilePreviewGrant } from "@corvane/client-sdk/files/previewGrant.ts";
import { isFilledText, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { requireUuid } from "../context.ts";

export type FileAccess = Readonly<Record<"tenantId" | "workspaceId" | "bearer", string>>;

const DIRECT = { cache: "no-store", redirect: "error" } as const;

/** An unread body would hold its connection. */
export const discard = ({ body }: Response): void => void body?.cancel().catch(() => undefined);

/** Reaches the content of stored files through the control plane's grants. */
export function fileContent(client: ControlPlaneClient, baseUrl: string, fetchImpl: typeof fetch) {
  const filesUrl = ({ tenantId, workspaceId }: FileAccess, path: string) =>
    `${baseUrl.replace(/\/$/, "")}/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/${path}`;
  const withBearer = ({ bearer }: FileAccess) => ({
    ...DIRECT,
    headers: { Authorization: `Bearer ${bearer}` },
  });

  async function grantThroughComment(
    access: FileAccess,
    fileId: string,
    commentId: string,
  ): Promise<unknown> {
    requireUuid(commentId);
    const response = await fetchImpl(
      filesUrl(access, `${fileId}/content?commentId=${commentId}`),
      withBearer(access),
    );
    if (response.ok) return response.json();
    discard(response);
    throw new Error("DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE");
  }

  return {
    filesUrl,
    withBearer,

    /** The URI of the file's own bytes, or nothing when the response is no grant. */
    async contentUri(access: FileAccess, fileId: string, commentId?: string): Promise<string | undefined> {
      const grant = await (commentId === undefined
        ? client.getFileContentV1(access.tenantId, access.workspaceId, fileId, access.bearer)
        : grantThroughComment(access, fileId, commentId));
      const uri = valueAt(grant, "contentUri");
      return isFilledText(uri) ? uri : undefined;
    },

    previewGrant: async ({ tenantId, workspaceId, bearer }: FileAccess, fileId: string) =>
      parseFilePreviewGrant(await client.getFilePreviewV1(tenantId, workspaceId, fileId, bearer)),

    /** Sends no token. The body comes unencoded, because ranges are cut from it by its announced length. */
    async fetchGranted(uri: string | undefined, refusedCode: string): Promise<Response> {
      const url = resolvePreviewContentUrl(baseUrl, uri ?? "");
      if (url === undefined) throw new Error(refusedCode);
      return fetchImpl(url, { ...DIRECT, headers: { "Accept-Encoding": "identity" } });
    },
  };
}
