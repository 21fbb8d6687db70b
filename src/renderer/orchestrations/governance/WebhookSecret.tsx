/*
 * Shows a webhook secret in a dialog with a button to copy it.
 */
import { CopyButton } from "@corvane/product-ui/components/buttons/CopyButton.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "@corvane/product-ui/components/overlays/Dialog.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";

/** Shown once: nobody keeps the secret but the user. */
export function WebhookSecret({
  secret,
  onClose,
}: {
  /**
   * Only passed through to the text and the copy button; this component puts it in no state or
   * storage.
   */
  readonly secret: string;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // `open` is constant, so the dialog can't close itself: a request to close only calls `onClose`,
  // and the parent must then stop rendering it.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("orchestration.webhook.secretTitle")}</DialogTitle>
          <DialogDescription>{t("orchestration.webhook.secretHint")}</DialogDescription>
        </DialogHeader>
        <DialogBody>
          <div className="flex items-center gap-2 rounded-md border border-line bg-fill px-3 py-2">
            <code className="min-w-0 grow font-mono text-sm break-all">{secret}</code>
            <CopyButton text={secret} />
          </div>
        </DialogBody>
      </DialogContent>
    </Dialog>
  );
}
