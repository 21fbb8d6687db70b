/*
 * Lists the invitations of the signed-in user, who can accept several at once or decline them one
 * by one. Invitations start out ticked: the state records just those the user has left out, and
 * the chosen ones are derived from it on each render, up to a fixed limit. All requests share one
 * mutation, so the running action determines which button is busy and which controls are disabled.
 * The page doesn't change the list itself; it shows whatever invitations the caller passes in.
 */
import {
  PERSONAL_INVITATIONS_AT_ONCE,
  type ProductPersonalInvitation,
} from "@corvane/client-sdk/identity/personalInvitations.ts";
import type { Translate } from "@corvane/localization";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useMutation } from "../data/useMutation.ts";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { roleLabel } from "../workspace/roleLabel.ts";
import { DeclineDialog } from "./DeclineDialog.tsx";
import { InvitationBadge } from "./InvitationBadge.tsx";

export type PersonalInvitationsAction = "accept" | "reject" | "refresh" | "logout";

interface ProductPersonalInvitationsPageProps {
  readonly invitations: readonly ProductPersonalInvitation[];
  readonly translate: Translate;
  /** Why the list is empty. */
  readonly error?: string | undefined;
  /**
   * Shown in an element with the status role, which lets screen readers announce it.
   */
  readonly notice?: "invitation-rejected" | undefined;
  /**
   * Gets the ids in list order: at least one, because the button is disabled without any, and no
   * more than PERSONAL_INVITATIONS_AT_ONCE.
   */
  readonly onAccept: (invitationIds: string[]) => Promise<void>;
  readonly onReject: (invitationId: string) => Promise<void>;
  readonly onRefresh: () => Promise<void>;
  /** Leaves the invitations for later; absent for those who have no workspace without them. */
  readonly onSkip?: (() => void) | undefined;
  readonly onLogout: () => Promise<void>;
  readonly resolveError: (failure: unknown, action: PersonalInvitationsAction) => string;
}

/** The workspaces that would like to have the signed-in user. */
export function ProductPersonalInvitationsPage({
  invitations,
  translate: t,
  error,
  notice,
  onAccept,
  onReject,
  onRefresh,
  onSkip,
  onLogout,
  resolveError,
}: ProductPersonalInvitationsPageProps) {
  // Each input brings its own function to run, so that accepting, rejecting, refreshing and
  // logging out share one pending state and one failure.
  const request = useMutation(
    (input: { action: PersonalInvitationsAction; perform: () => Promise<void> }) => input.perform(),
    { inlineError: true },
  );
  // The button of the running action appears busy, while the others in the panel are disabled.
  const running = request.pendingInputs[0]?.action;
  const failure = request.failure && resolveError(request.failure.error, request.failure.input.action);
  // Holds the unticked ids rather than the ticked ones, so an invitation that arrives with a
  // refresh is ticked from the start. An id that is no longer listed has no effect.
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  // Kept whole, as the dialog needs the workspace's name and the request needs the id.
  const [declined, setDeclined] = useState<ProductPersonalInvitation>();
  const busy = running !== undefined;
  // Anything beyond the limit shows as unticked. If the limit were 2, the invitations a, b and c
  // would give a and b; unticking a would make it b and c. The original objects are kept, which
  // the checkboxes rely on when they look themselves up with includes.
  const chosen = invitations.filter(({ id }) => !leftOut.has(id)).slice(0, PERSONAL_INVITATIONS_AT_ONCE);
  const start = (action: PersonalInvitationsAction, perform: () => Promise<void>) =>
    request.mutate({ action, perform });

  const choose = (id: string, isChosen: boolean) => {
    // React compares state by identity, so changing the old set in place wouldn't bring about a
    // new render.
    const next = new Set(leftOut);
    if (isChosen) next.delete(id);
    else next.add(id);
    setLeftOut(next);
  };
  const isEmpty = invitations.length === 0;
  // A failed request made from this page takes precedence over the reason the caller gave for the
  // empty list.
  const shownError = failure ?? error;
  // An empty list with an error doesn't prove that there are no invitations, hence "unknown"
  // instead of "none". Only the caller's error counts here: a failed refresh alone leaves the
  // heading at "none".
  const kind = !isEmpty ? "some" : error === undefined ? "none" : "unknown";
  return (
    <StartLayout
      panel={
        <StartPanel className="max-h-[max(30rem,calc(100vh-8rem))] animate-appear">
          <InvitationBadge />
          <h2 className="text-xl font-semibold">{t(`invitations.${kind}.title`)}</h2>
          <p className="mt-1 text-muted">{t(`invitations.${kind}.intro`)}</p>
          <p role="status" className="mt-3 text-success-ink empty:hidden">
            {notice === "invitation-rejected" && t("invitations.rejected")}
          </p>
          <ul className="-mx-2 my-4 min-h-0 grow overflow-y-auto">
            {invitations.map((invitation) => {
              const { id, workspaceName, role, inviterName } = invitation;
              const label = roleLabel(role, t);
              return (
                <li key={id} className="flex items-start gap-3 rounded-md px-2 py-2.5 hover:bg-fill">
                  <Checkbox
                    checked={chosen.includes(invitation)}
                    disabled={busy}
                    onCheckedChange={(checked) => choose(id, checked)}
                    className="grow"
                    description={
                      inviterName === undefined
                        ? label
                        : t("invitations.role.invitedBy", { role: label, name: inviterName })
                    }
                  >
                    <span className="font-medium">{workspaceName}</span>
                  </Checkbox>
                  <Button
                    tone="ghost"
                    size="compact"
                    className="text-muted"
                    disabled={busy}
                    aria-label={t("invitations.declineOf", { name: workspaceName })}
                    onClick={() => setDeclined(invitation)}
                  >
                    {t("invitations.decline")}
                  </Button>
                </li>
              );
            })}
          </ul>
          <FormError text={shownError} className="mb-3" />
          <div className="grid gap-3">
            {!isEmpty && (
              <Button
                tone="primary"
                size="large"
                busy={running === "accept"}
                disabled={chosen.length === 0 || (busy && running !== "accept")}
                onClick={() => start("accept", () => onAccept(chosen.map(({ id }) => id)))}
              >
                {chosen.length > 1
                  ? t("invitations.joinSeveral", { count: chosen.length })
                  : t("invitations.join")}
              </Button>
            )}
            {(isEmpty || shownError !== undefined) && (
              <Button
                size="large"
                busy={running === "refresh"}
                disabled={busy && running !== "refresh"}
                onClick={() => start("refresh", onRefresh)}
              >
                <RefreshCw aria-hidden="true" className="size-4" />
                {t("invitations.refresh")}
              </Button>
            )}
            {onSkip && (
              <Button size="large" disabled={busy} onClick={onSkip}>
                {t(isEmpty ? "invitations.continue" : "invitations.later")}
              </Button>
            )}
          </div>
          <DeclineDialog
            workspaceName={declined?.workspaceName}
            onDecline={() => {
              // The dialog is open only while declined is set. The request's function holds on to
              // this render's value, so clearing the state right after doesn't lose the id.
              if (declined) start("reject", () => onReject(declined.id));
              // Closes the dialog at once, without waiting for the request. If that fails, the
              // invitation stays in the list for as long as the caller passes it.
              setDeclined(undefined);
            }}
            onCancel={() => setDeclined(undefined)}
            translate={t}
          />
        </StartPanel>
      }
    >
      <TextButton className="mt-3" onClick={() => start("logout", onLogout)}>
        {t("onboarding.logout")}
      </TextButton>
    </StartLayout>
  );
}
