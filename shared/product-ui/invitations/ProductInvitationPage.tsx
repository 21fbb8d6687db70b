/*
 * Shows a single invitation with its details and lets the user answer it. The status decides what
 * is offered: an open invitation gets a form to join or decline, any other just a button to move
 * on. Accepting, rejecting and logging out all run through one mutation, whose pending input
 * drives the buttons and whose failure is worded by resolveError and shown below them. Declining
 * takes two steps, as the dialog has to be confirmed before the request starts.
 */
import { productPasswordTooLong } from "@corvane/client-sdk/identity/passwordLength.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { PasswordInput } from "../components/forms/PasswordInput.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useFormat } from "../i18n/useTranslate.ts";
import { BackButton } from "../start/BackButton.tsx";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { roleLabel } from "../workspace/roleLabel.ts";
import { SignedInAs } from "../workspace/SignedInAs.tsx";
import { DeclineDialog } from "./DeclineDialog.tsx";
import { InvitationBadge } from "./InvitationBadge.tsx";

export interface ProductInvitation {
  readonly workspaceName: string;
  readonly email: string;
  readonly role: string;
  /** The account name that the invited person gets. */
  readonly loginAccount?: string;
  /**
   * Picks title and introduction, and only "OPEN" brings up the form.
   */
  readonly status: "OPEN" | "ACCEPTED" | "REJECTED" | "REVOKED" | "EXPIRED";
  /**
   * For display only: the page goes by status and doesn't compare this with the clock.
   */
  readonly expiresAt: string;
}

export type InvitationAction = "accept" | "reject" | "logout";

interface ProductInvitationPageProps {
  readonly invitation: ProductInvitation;
  readonly displayName: string;
  /**
   * If this is known and differs from the invitation's email, a warning names both addresses and
   * offers to switch accounts by logging out.
   */
  readonly accountEmail?: string | undefined;
  readonly translate: Translate;
  /**
   * Gets a password only if one was typed. The field for it appears only when the invitation has a
   * loginAccount.
   */
  readonly onAccept: (password?: string) => Promise<void>;
  readonly onReject: () => Promise<void>;
  /** Leaves an invitation that nobody can answer any more. */
  readonly onDismiss: () => void;
  /** Absent as long as there is nothing to go back to. */
  readonly onBack?: (() => void) | undefined;
  readonly onLogout: () => Promise<void>;
  /**
   * Receives the action that failed along with the error, so the text can depend on what was
   * tried.
   */
  readonly resolveError: (failure: unknown, action: InvitationAction) => string;
}

/** What the invitation is, and what to do about it. */
const introductions: Readonly<Record<ProductInvitation["status"], readonly [MessageKey, MessageKey]>> = {
  OPEN: ["invitationLanding.title", "invitationLanding.intro"],
  ACCEPTED: ["invitationLanding.accepted.title", "invitationLanding.accepted.hint"],
  REJECTED: ["invitationLanding.rejected.title", "invitationLanding.rejected.hint"],
  REVOKED: ["invitationLanding.revoked.title", "invitationLanding.revoked.hint"],
  EXPIRED: ["invitationLanding.expired.title", "invitationLanding.expired.hint"],
};

/** One invitation that came by a link: what it is for, and the answer to it. */
export function ProductInvitationPage({
  invitation: { workspaceName, email, role, loginAccount, status, expiresAt },
  displayName,
  accountEmail,
  translate: t,
  onAccept,
  onReject,
  onDismiss,
  onBack,
  onLogout,
  resolveError,
}: ProductInvitationPageProps) {
  // The function to run travels in the input together with its action's name. That way one
  // mutation serves all three actions, and they share a single pending state and a single failure.
  const request = useMutation(
    (input: { action: InvitationAction; perform: () => Promise<void> }) => input.perform(),
    { inlineError: true },
  );
  // Undefined while nothing is pending. "accept" makes the join button busy, "reject" disables it,
  // and any running action disables declining.
  const running = request.pendingInputs[0]?.action;
  // The failure carries the input it came from, so the message fits the failed action even though
  // running is no longer set by then.
  const failure = request.failure && resolveError(request.failure.error, request.failure.input.action);
  const format = useFormat();
  // Nothing here clears it after a failed attempt, so the user can try again without retyping.
  const [password, setPassword] = useState("");
  // Opens the dialog by letting workspaceName through to it; false passes undefined, which closes
  // it.
  const [declining, setDeclining] = useState(false);
  const [title, intro] = introductions[status];
  // Worked out on each render, so the error shows while the user types, and the same value holds
  // back the submission.
  const tooLong = productPasswordTooLong(password);
  const start = (action: InvitationAction, perform: () => Promise<void>) =>
    request.mutate({ action, perform });
  const logout = () => start("logout", onLogout);

  // Pairs of term and value. The term doubles as the React key, so no two rows may have the same
  // label. The account row is left out when there is no loginAccount.
  const details = [
    [t("invitationLanding.role"), roleLabel(role, t)],
    [t("invitationLanding.email"), email],
    ...(loginAccount === undefined ? [] : [[t("invitationLanding.account"), loginAccount]]),
    [t("invitationLanding.expires"), format.date(expiresAt, { dateStyle: "long", timeStyle: "short" })],
  ];
  return (
    <StartLayout
      panel={
        <StartPanel className="animate-appear">
          {onBack && <BackButton label={t("desktop.invitation.backWorkbench")} onBack={onBack} />}
          <InvitationBadge />
          <h2 className="text-xl font-semibold">{t(title, { name: workspaceName })}</h2>
          <p className="mt-1 text-muted">{t(intro)}</p>
          <dl className="my-6 grid grid-cols-[auto_1fr] gap-x-6 gap-y-2.5">
            {details.map(([term, value]) => (
              <div key={term} className="contents">
                <dt className="text-muted">{term}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
          {status === "OPEN" ? (
            <form
              className="mt-auto"
              onSubmit={(event) => {
                // Otherwise the browser would submit the form itself and load the page anew.
                event.preventDefault();
                // Pressing Enter gets here too, so the length is checked again rather than left to
                // the field's error. An empty password is turned into undefined: "" means that
                // none was chosen.
                if (!tooLong) start("accept", () => onAccept(password || undefined));
              }}
            >
              {loginAccount !== undefined && (
                <>
                  {/* Tells password managers whose password it is. */}
                  <input hidden readOnly name="username" autoComplete="username" value={loginAccount} />
                  <Field
                    label={t("invitationLanding.password")}
                    description={t("invitationLanding.passwordHint")}
                    error={tooLong ? t("invitationLanding.passwordTooLong") : undefined}
                  >
                    <PasswordInput
                      autoComplete="new-password"
                      revealLabel={t("login.password.reveal")}
                      value={password}
                      onChange={(event) => setPassword(event.target.value)}
                    />
                  </Field>
                </>
              )}
              {accountEmail !== undefined && accountEmail !== email && (
                <p className="mb-4 rounded-lg bg-warning-soft px-3.5 py-2.5 text-sm">
                  {t("invitationLanding.otherAccount", { invited: email, current: accountEmail })}{" "}
                  <TextButton onClick={logout}>{t("invitationLanding.switchAccount")}</TextButton>
                </p>
              )}
              <div className="flex gap-3">
                <Button size="large" disabled={running !== undefined} onClick={() => setDeclining(true)}>
                  {t("invitations.decline")}
                </Button>
                <Button
                  type="submit"
                  tone="primary"
                  size="large"
                  busy={running === "accept"}
                  disabled={running === "reject"}
                  className="grow"
                >
                  {t("invitations.join")}
                </Button>
              </div>
            </form>
          ) : (
            <Button tone="primary" size="large" className="mt-auto" onClick={onDismiss}>
              {t("invitations.continue")}
            </Button>
          )}
          <FormError text={failure} className="mt-3" />
          <DeclineDialog
            workspaceName={declining ? workspaceName : undefined}
            onDecline={() => {
              // The dialog closes before the request starts; a failure then appears on the page
              // beneath it.
              setDeclining(false);
              start("reject", onReject);
            }}
            onCancel={() => setDeclining(false)}
            translate={t}
          />
        </StartPanel>
      }
    >
      <SignedInAs name={displayName} onLogout={logout} translate={t} />
    </StartLayout>
  );
}
