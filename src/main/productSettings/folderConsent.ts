import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  homeFolderConsent,
  type HomeFolderConsent,
} from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import type { ProductSettingsCore } from "./core.ts";

const DEADLINE = { timeoutMs: 6000 };

export const folderConsent = ({ client, scopeOf }: ProductSettingsCore) => ({
  /** Saves the consent when one is given, and reads it otherwise. */
  async homeFolderConsent(
    owner: WorkbenchOwnerScope,
    mutation?: HomeFolderConsent,
  ): Promise<HomeFolderConsent> {
    const scope = await scopeOf(owner.workspaceId);
    if (!sameWorkbenchOwner(owner, scope)) throw identityChanged();
    const consent = mutation
      ? await client.updateTodayFolderConsentV1(owner.workspaceId, mutation, scope.bearer, DEADLINE)
      : await client.getTodayFolderConsentV1(owner.workspaceId, scope.bearer, DEADLINE);
    await scope.verify();
    return parse(homeFolderConsent, consent, "TODAY_FOLDER_CONSENT_RESPONSE_INVALID");
  },
});
