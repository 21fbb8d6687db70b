/*
 * Reads or saves a folder consent for the owner whom the caller names, with the identity checked
 * on both sides of the request.
 */
import { parseTodayFolderConsent, type TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import type { ProductSettingsCore } from "./core.ts";

const DEADLINE = { timeoutMs: 6000 };

export const folderConsent = ({ client, scopeOf }: ProductSettingsCore) => ({
  /** Saves the consent when one is given, and reads it otherwise. */
  async homeFolderConsent(
    owner: WorkbenchOwnerScope,
    mutation?: TodayFolderConsent,
  ): Promise<TodayFolderConsent> {
    const scope = await scopeOf(owner.workspaceId);
    // A page left over from another account stops here, before it can read or change anything.
    if (!sameWorkbenchOwner(owner, scope)) throw identityChanged();
    const consent = mutation
      ? await client.updateTodayFolderConsentV1(owner.workspaceId, mutation, scope.bearer, DEADLINE)
      : await client.getTodayFolderConsentV1(owner.workspaceId, scope.bearer, DEADLINE);
    // This comes before the parse, so that a scope that no longer holds yields an error, not a
    // consent.
    await scope.verify();
    return parseTodayFolderConsent(consent);
  },
});
