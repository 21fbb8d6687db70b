/*
 * Shows a newly issued webhook secret in a dialog whose `open` is fixed, so it stays until the
 * parent stops rendering it in answer to onClose. Given an address as well, it widens and adds
 * that address and a shell call built from both values. Without one, the secret stands alone.
 */
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { CodeBlock } from "../../components/text/code/CodeBlock.tsx";
import { CopyableValue } from "../../components/text/CopyableValue.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useShownOnce } from "../../shell/tabs/useShownOnce.ts";

export interface IssuedWebhook {
  readonly secret: string;
  /**
   * May be missing, and the secret is then shown without the address and the example call.
   */
  readonly webhookUrl?: string | undefined;
}

/** A key starts one run, however often its call is repeated, so that each call makes one of its own. */
const exampleCall = (secret: string, address: string): string => `WEBHOOK_SECRET='${secret}'
curl '${address}' \\
  -H "Authorization: Bearer $WEBHOOK_SECRET" -H "X-Corvane-Delivery: $(openssl rand -hex 16)" \\
  -H "Content-Type: application/json" --data '{"order": 42}'`;

/** Shown once: nobody keeps the secret but the user. */
export function WebhookSecret({
  webhook: { secret, webhookUrl },
  onClose,
}: {
  readonly webhook: IssuedWebhook;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  useShownOnce();
  // Clicks outside are kept from closing the dialog: a stray one would lose a secret that can't be
  // shown a second time. Closing has to be asked for in another way, which reaches onClose through
  // onOpenChange.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size={webhookUrl ? "large" : undefined}
        onInteractOutside={(event) => event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>{t("orchestration.webhook.secretTitle")}</DialogTitle>
          <DialogDescription>{t("orchestration.webhook.secretHint")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="grid gap-4">
          <CopyableValue value={secret} />
          {webhookUrl && (
            <>
              <div className="grid gap-1.5">
                <p className="font-medium">{t("orchestration.webhook.address")}</p>
                <CopyableValue value={webhookUrl} />
              </div>
              <div className="grid gap-1.5">
                <p className="font-medium">{t("orchestration.webhook.example")}</p>
                <CodeBlock language="bash" code={exampleCall(secret, webhookUrl)} />
              </div>
            </>
          )}
        </DialogBody>
      </DialogContent>
    </Dialog>
  );
}
