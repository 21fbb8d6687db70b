/*
 * Asks a question in a modal dialog with a cancel and a confirm button, shown for as long as the
 * caller keeps `open` true. Cancel and Escape reach `onCancel` through Radix's onOpenChange, while
 * confirm calls `onConfirm` directly.
 */
import * as AlertDialog from "radix-ui/alert-dialog";
import type { ReactNode } from "react";
import { Actions } from "./Actions.tsx";
import { Button } from "./Button.tsx";

interface ConfirmDialogProps {
  readonly open: boolean;
  readonly title: string;
  readonly description: ReactNode;
  readonly confirmLabel: string;
  readonly cancelLabel: string;
  /** The action takes something away. */
  readonly dangerous?: boolean;
  /**
   * Set it while the confirmed action runs: cancel is disabled, and confirm and Escape do nothing.
   */
  readonly busy?: boolean;
  /**
   * Doesn't close the dialog: confirm is a plain button and not Radix's action, so the dialog can
   * stay and show the busy state until the caller sets `open` to false.
   */
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** Asks before something that can't be taken back. Only its buttons and Escape close it. */
export function ConfirmDialog({
  open,
  title,
  description,
  confirmLabel,
  cancelLabel,
  dangerous = false,
  busy = false,
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  // The chain calls `onCancel` only when `next` and `busy` are both false; Escape during a running
  // action stops at `busy`. Cancel needs no onClick, as adding one would report it twice.
  return (
    <AlertDialog.Root open={open} onOpenChange={(next) => next || busy || onCancel()}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay
          data-slot="alert-dialog-overlay"
          className="fixed inset-0 z-50 bg-scrim animate-fade"
        />
        <AlertDialog.Content
          data-slot="alert-dialog-content"
          className="fixed top-1/2 left-1/2 z-50 max-h-[calc(100%-3rem)] w-[calc(100%-3rem)] max-w-104 -translate-1/2 overflow-y-auto rounded-xl border border-line bg-raised p-6 shadow-overlay outline-none animate-appear"
        >
          <AlertDialog.Title className="text-lg font-semibold">{title}</AlertDialog.Title>
          <AlertDialog.Description asChild>
            <div className="mt-2 text-muted">{description}</div>
          </AlertDialog.Description>
          <Actions>
            <AlertDialog.Cancel asChild>
              <Button disabled={busy}>{cancelLabel}</Button>
            </AlertDialog.Cancel>
            <Button tone={dangerous ? "danger" : "primary"} busy={busy} onClick={onConfirm}>
              {confirmLabel}
            </Button>
          </Actions>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
