/*
 * Lists the invitations addressed to the signed-in user and lets them be accepted, declined or
 * skipped. For somebody with a workspace it is a gate that opens by itself when the list is empty
 * or the network is down; somebody without one stays here until an answer or a refresh brings a
 * workspace. The query's data is the one list: declining and refreshing write to it, and the end
 * is derived from it. New identity states go to the owner through onState.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductPersonalInvitationsPage } from "@corvane/product-ui/invitations/ProductPersonalInvitationsPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";
import { useEffect, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { useGateTimeout } from "../app/useGateTimeout.ts";
import { personalInvitationError } from "./failures.ts";

interface PersonalInvitationsOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  /** Whoever has one is only held up when there is something to answer. */
  readonly hasWorkspaces?: boolean;
  readonly onDone: () => void;
  /** The control plane is too slow for somebody who has a workspace to wait for it. */
  readonly onTimeout?: () => void;
  readonly onState: (state: DesktopAuthState) => void;
}

export function PersonalInvitationsOverlay({
  controller,
  hasWorkspaces = false,
  onDone,
  onTimeout,
  onState,
}: PersonalInvitationsOverlayProps) {
  const t = useTranslate();
  const {
    data: invitations,
    error,
    isPending,
    setData,
  } = useQuery({
    key: ["identity", "personalInvitations"],
    load: () => controller.listPersonalInvitations(),
  });
  const [rejected, setRejected] = useState(false);
  // Without a network, too, there is work to go on with.
  const finished = hasWorkspaces && (invitations?.length === 0 || isNetworkConnectionFailure(error));

  // Telling the owner changes its state, which must not happen during rendering, hence the effect.
  // An onDone with a new identity on each render would be called again for as long as this stays
  // finished.
  useEffect(() => {
    if (finished) onDone();
  }, [finished, onDone]);
  // Applies only while somebody with a workspace waits for the first answer; without a workspace
  // there is nothing to go on to.
  useGateTimeout(hasWorkspaces && isPending, onTimeout);

  // If the request itself fails, nothing below runs: the list stays as it is, no notice appears,
  // and the page gets the failure.
  const reject = async (invitationId: string) => {
    await controller.rejectPersonalInvitation(invitationId);
    setRejected(true);
    const others = invitations?.filter(({ id }) => id !== invitationId) ?? [];
    // The invitation is already declined at this point, so a failed reload must not look like a
    // failed decline. The known list without it is used instead: of "a" and "b", declining "a"
    // leaves "b".
    const left = await controller.listPersonalInvitations().catch(() => others);
    // With a workspace, an empty list sets finished, and the effect above closes the overlay.
    setData(left);
    // Whoever has nowhere to go now may be allowed to make a workspace.
    if (left.length === 0 && !hasWorkspaces) await controller.status().then(onState, () => undefined);
  };
  // Asks for the state first, because a workspace may have been gained by other means. Then the
  // list no longer matters and the overlay ends; otherwise it is loaded anew.
  const refresh = async () => {
    const state = await controller.status();
    onState(state);
    if (state.authenticated && state.workspaces.length > 0) return onDone();
    setData(await controller.listPersonalInvitations());
  };

  // The waiting page also covers the moment between finished and the owner's removal of this
  // overlay, so no empty list flashes up.
  return (
    <FullWindow>
      {finished || isPending ? (
        <WaitingPage message={t("common.loading")} />
      ) : (
        <ProductPersonalInvitationsPage
          invitations={invitations ?? []}
          translate={t}
          error={error === undefined ? undefined : personalInvitationError(error, "list", t)}
          notice={rejected ? "invitation-rejected" : undefined}
          onAccept={async (invitationIds) => {
            onState(await controller.acceptPersonalInvitations(invitationIds));
            onDone();
          }}
          onReject={reject}
          onRefresh={refresh}
          onSkip={hasWorkspaces ? onDone : undefined}
          onLogout={async () => onState(await controller.logout())}
          resolveError={(reason, action) => personalInvitationError(reason, action, t)}
        />
      )}
    </FullWindow>
  );
}
