/*
 * Reads or records a member's answer to a guide, and returns the result only if the same member,
 * tenant and token still hold once the request is done.
 */
import type { FirstRunGuideAnswer } from "@corvane/client-sdk/controlPlane/operations/firstRunGuide.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import type { ProductSettingsCore } from "./core.ts";

const REQUEST = { timeoutMs: 6000 };

export const firstRunGuide = ({ client, scopeOf }: ProductSettingsCore) => ({
  /** Reads the member's answer to one revision of the guide, or records it. */
  async firstRunGuide(
    workspaceId: string,
    expectedActorId: string,
    revision: string,
    state?: FirstRunGuideAnswer,
  ) {
    const { actorId, tenantId, bearer } = await scopeOf(workspaceId);
    if (actorId !== expectedActorId) throw identityChanged();
    const record = state
      ? await client.answerFirstRunGuideV1(workspaceId, revision, { state }, bearer, REQUEST)
      : await client.getFirstRunGuideV1(workspaceId, revision, bearer, REQUEST);
    // The member may sign out or switch account during the request. Any difference then turns the
    // result into an error, but an answer already recorded is not taken back.
    const after = await scopeOf(workspaceId);
    if (after.actorId !== actorId || after.tenantId !== tenantId || after.bearer !== bearer)
      throw identityChanged();
    return record;
  },
});
