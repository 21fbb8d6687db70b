import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import { identityChanged } from "../../ownerAccess.ts";
import type { DesktopAuthCore } from "../core.ts";
import { profileSummary, versionTag } from "../records.ts";
import { profileReading } from "./reading.ts";
import { personalTokens } from "./tokens.ts";
import { profileUpdating } from "./updating.ts";

const RESPONSE_INVALID = "DESKTOP_PROFILE_RESPONSE_INVALID";

/** The account itself: its profile, its tokens for programs, and its end. */
export function profileOperations(core: DesktopAuthCore, forgetLogin: () => Promise<void>) {
  async function closeAccount(operation: "disableAccountV1" | "deleteAccountV1"): Promise<DesktopAuthState> {
    const { actorId, accessToken } = await core.requireSession();
    const profile = await core.client.getProfileV1(accessToken);
    profileSummary(profile, actorId);
    const tag = versionTag(parse(count, profile.version, RESPONSE_INVALID));
    const { id } = await core.client[operation](tag, actorId, accessToken);
    if (id !== actorId) throw new Error(RESPONSE_INVALID);
    // A disabled account keeps its data.
    if (operation === "deleteAccountV1") await core.deleted?.({ actorId });
    // Reporting "signed out" now would sign out the next user.
    if (!(await core.clearSessionOfActor(actorId))) throw identityChanged();
    // The sign-in page would go on offering a name and a password that lead nowhere.
    if (operation === "deleteAccountV1") await forgetLogin().catch(() => undefined);
    return { authenticated: false };
  }

  return {
    ...profileReading(core),
    ...profileUpdating(core),
    ...personalTokens(core),
    disableAccount: () => closeAccount("disableAccountV1"),
    deleteAccount: () => closeAccount("deleteAccountV1"),
  };
}
