/*
 * Asks for confirmation before an invitation is declined. The dialog keeps no state: it is open
 * exactly while workspaceName is defined, so the caller opens it by passing a name and has to take
 * the name away in both callbacks.
 */
import type { Translate } from "@corvane/localization";
import { ConfirmDialog } from "../components/overlays/ConfirmDialog.tsx";

interface DeclineDialogProps {
  /** Whose invitation is in question; nothing as long as none is. */
  readonly workspaceName: string | undefined;
  readonly onDecline: () => void;
  readonly onCancel: () => void;
  readonly translate: Translate;
}

export const DeclineDialog = ({ workspaceName, onDecline, onCancel, translate: t }: DeclineDialogProps) => (
  <ConfirmDialog
    open={workspaceName !== undefined}
    title={t("invitations.declineTitle")}
    description={workspaceName !== undefined && t("invitations.declineHint", { name: workspaceName })}
    confirmLabel={t("invitations.decline")}
    cancelLabel={t("common.cancel")}
    dangerous
    onConfirm={onDecline}
    onCancel={onCancel}
  />
);
