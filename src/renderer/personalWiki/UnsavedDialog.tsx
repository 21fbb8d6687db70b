/*
 * Offers to save, discard or go on editing before unsaved text is closed. It holds only whether a
 * save is running; the caller does the work and takes the dialog away.
 */
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@corvane/product-ui/components/overlays/Dialog.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useState } from "react";

interface UnsavedDialogProps {
  /**
   * Shown one to a line, in the order given.
   */
  readonly titles: readonly string[];
  /** Resolves to whether all could be saved. */
  readonly onSave: () => Promise<boolean>;
  readonly onDiscard: () => void;
  readonly onCancel: () => void;
}

/** Asks what becomes of text that is in no file yet. */
export function UnsavedDialog({ titles, onSave, onDiscard, onCancel }: UnsavedDialogProps) {
  const t = useTranslate();
  // While it is true, the buttons are blocked and a request to close the dialog is ignored, so a
  // running save can't be crossed by a discard.
  const [isSaving, setSaving] = useState(false);
  async function save(): Promise<void> {
    // Not set back afterwards, since both outcomes remove the dialog: onCancel does after a false,
    // the caller after a true.
    setSaving(true);
    // What can't be saved says why in its tab.
    if (!(await onSave())) onCancel();
  }
  return (
    <Dialog open onOpenChange={() => isSaving || onCancel()}>
      <DialogContent size="small" role="alertdialog">
        <DialogHeader>
          <DialogTitle>{t("personalWiki.saveBeforeClosing")}</DialogTitle>
          <DialogDescription>{titles.join("\n")}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button disabled={isSaving} onClick={onCancel}>
            {t("common.cancel")}
          </Button>
          <Button tone="danger" disabled={isSaving} onClick={onDiscard}>
            {t("personalWiki.discard")}
          </Button>
          <Button tone="primary" busy={isSaving} onClick={() => void save()}>
            {t("common.save")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
