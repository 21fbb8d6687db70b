/*
 * Posts an office file to the conversion endpoint of its workspace and answers the converted
 * bytes. Size, workspace and session are checked before anything is sent. From then on there is
 * either a non-empty result of the requested type or a `CONVERSION_UNAVAILABLE` error.
 */
import { OFFICE_FILE_INVALID } from "@corvane/client-sdk/documents/officePackage.ts";
import { mediaTypeEssence } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";

const MAX_SOURCE_BYTES = 20 * 1024 * 1024;
const MAX_RESULT_BYTES = 32 * 1024 * 1024;
const CONVERSION_TIMEOUT_MS = 120_000;

export const CONVERSION_UNAVAILABLE = "DESKTOP_PERSONAL_WIKI_OFFICE_CONVERSION_UNAVAILABLE";

export interface LegacyConversionRequest {
  readonly source: Uint8Array;
  readonly sourceMediaType: string;
  readonly targetMediaType: string;
}

/** Has the workspace's server turn a binary office file into its Office Open XML counterpart. */
export const createPersonalWikiLegacyOfficeConverter =
  (baseUrl: string, identity: ScopeIdentity) =>
  async (
    workspaceId: string,
    { source, sourceMediaType, targetMediaType }: LegacyConversionRequest,
  ): Promise<Uint8Array> => {
    if (source.length === 0 || source.length > MAX_SOURCE_BYTES) throw new Error(OFFICE_FILE_INVALID);
    const state = await identity.status();
    // Yields a record only if the member is signed in, this is the current workspace and it is in
    // their list. The record supplies the tenant id for the address.
    const workspace =
      state.authenticated &&
      state.currentWorkspaceId === workspaceId &&
      state.workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error("DESKTOP_PERSONAL_WIKI_WORKSPACE_SCOPE_DENIED");
    // Stays outside the `try`, so a failure to get a session keeps its own error.
    const { accessToken } = await identity.requireSession();
    const scope = `/v1/tenants/${encodeURIComponent(workspace.tenantId)}/workspaces/${encodeURIComponent(workspaceId)}`;
    try {
      // A redirect counts as a failure, so the file isn't sent on to another address. The signal
      // also covers reading the body, so the 120 seconds apply to the whole exchange.
      const response = await fetch(new URL(`${scope}/files/office-conversions:convert`, baseUrl), {
        method: "POST",
        headers: {
          Accept: targetMediaType,
          Authorization: `Bearer ${accessToken}`,
          "Content-Type": sourceMediaType,
        },
        body: source as Uint8Array<ArrayBuffer>,
        redirect: "error",
        signal: AbortSignal.timeout(CONVERSION_TIMEOUT_MS),
      });
      const bytes = await readResponseLimited(response, MAX_RESULT_BYTES, CONVERSION_UNAVAILABLE);
      // The header is compared without its parameters, so `targetMediaType` has to be given
      // without any.
      const isConverted =
        response.ok && mediaTypeEssence(response.headers.get("Content-Type") ?? "") === targetMediaType;
      if (isConverted && bytes.length > 0) return bytes;
    } catch (cause) {
      throw new Error(CONVERSION_UNAVAILABLE, { cause });
    }
    // Reached when an answer came but was no use: an error status, another media type or an empty
    // body.
    throw new Error(CONVERSION_UNAVAILABLE);
  };
