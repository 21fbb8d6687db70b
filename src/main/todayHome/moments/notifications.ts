import {
  createTodayMomentNotificationNonce,
  parseTodayMomentNotificationAcknowledgement,
  parseTodayMomentNotificationClaim,
  parseTodayMomentNotificationClaimMutation,
  type TodayMomentNotificationClaim,
  type TodayMomentNotificationReceipt,
} from "@corvane/client-sdk/todayHome/moments/notifications.ts";
import type { MomentsCore } from "./core.ts";
import type { MomentWorkScope } from "./scope.ts";

type Claimed = Extract<TodayMomentNotificationClaim, { readonly state: "claimed" }>;

interface MomentNotificationClaimEntry {
  readonly scope: MomentWorkScope;
  readonly claim: Claimed;
  /** Only this host's own display sets it. */
  shown: boolean;
  delivering: boolean;
}

const claimKey = (messageId: string, claimId: string) => `${messageId}:${claimId}`;
const NOT_ACKNOWLEDGED: TodayMomentNotificationReceipt = { acknowledged: false };

/**
 * Of all desktops that a member is signed in on, the one that holds the claim announces a moment. Claims are
 * kept in memory: those of a host that ends lapse by themselves.
 */
export function momentNotices({ scopes, notifications, identity }: MomentsCore) {
  const claims = new Map<string, MomentNotificationClaimEntry>();
  const isOver = ({ claimUntil }: Claimed) => Date.parse(claimUntil) <= Date.now();
  const mayShow = async () => (await notifications?.permission()) === true;

  async function claimNotification(
    workspaceId: string,
    messageId: string,
    clientRequestId: string,
  ): Promise<TodayMomentNotificationClaim> {
    const mutation = parseTodayMomentNotificationClaimMutation({ clientRequestId });
    const unavailable = parseTodayMomentNotificationClaim({ state: "unavailable", messageId });
    if (!(await mayShow())) return unavailable;
    const scope = await scopes.freeze(workspaceId);
    for (const [key, { delivering, claim }] of claims) if (!delivering && isOver(claim)) claims.delete(key);
    const claim = await scopes.inScope(scope, async ({ api, options }) =>
      parseTodayMomentNotificationClaim(
        await api.claimTodayMomentNotificationV1(messageId, mutation, options),
      ),
    );
    if (claim.state === "claimed" && !isOver(claim))
      claims.set(claimKey(messageId, claim.claimId), { scope, claim, shown: false, delivering: false });
    return claim;
  }

  async function acknowledgeNotification(
    workspaceId: string,
    messageId: string,
    claimId: string,
    delivered: boolean,
  ): Promise<TodayMomentNotificationReceipt> {
    const acknowledgement = parseTodayMomentNotificationAcknowledgement({ claimId, delivered });
    const key = claimKey(messageId, claimId);
    const entry = claims.get(key);
    if (!entry || entry.delivering || !(await scopes.isCurrent(entry.scope))) return NOT_ACKNOWLEDGED;
    if (entry.scope.owner.workspaceId !== workspaceId) return NOT_ACKNOWLEDGED;
    if (delivered ? !entry.shown : isOver(entry.claim)) return NOT_ACKNOWLEDGED;
    const receipt = await scopes.inScope(entry.scope, ({ api, options }) =>
      api.acknowledgeTodayMomentNotificationV1(messageId, acknowledgement, options),
    );
    claims.delete(key);
    return receipt;
  }

  return {
    claimTodayMomentNotification: claimNotification,
    acknowledgeTodayMomentNotification: acknowledgeNotification,

    async deliverTodayMomentNotification(workspaceId: string, messageId: string): Promise<void> {
      if (!notifications || !(await mayShow())) return;
      const claim = await claimNotification(workspaceId, messageId, createTodayMomentNotificationNonce());
      if (claim.state !== "claimed") return;
      const key = claimKey(messageId, claim.claimId);
      const entry = claims.get(key);
      if (!entry || isOver(claim) || !(await scopes.isCurrent(entry.scope))) return;
      const state = await identity.status();
      const workspace = state.authenticated && state.workspaces.find(({ id }) => id === workspaceId);
      if (!workspace) return;

      entry.delivering = true;
      const shown = await notifications
        .show({
          workspaceSlug: workspace.slug,
          messageId,
          postId: claim.postId,
          claimUntil: Date.parse(claim.claimUntil),
          isCurrent: () => scopes.isCurrent(entry.scope),
        })
        .catch(() => false);
      entry.delivering = false;
      if (!(await scopes.isCurrent(entry.scope))) {
        claims.delete(key);
        return;
      }
      entry.shown = shown;
      await acknowledgeNotification(workspaceId, messageId, claim.claimId, shown);
    },
  };
}
