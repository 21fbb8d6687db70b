import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import type { AutomationWebhookCredential } from "@corvane/client-sdk/automations/commands.ts";
import type { AutomationDetail } from "@corvane/client-sdk/automations/records.ts";
import { Button } from "../components/buttons/Button.tsx";
import { CodeBlock } from "../components/text/code/CodeBlock.tsx";
import { CopyableValue } from "../components/text/CopyableValue.tsx";
import { Section } from "../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../components/layout/Settings.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { useShownOnce } from "../shell/tabs/useShownOnce.ts";
import { useAutomationCommand, useAutomations, useWebhookCommand } from "./context.ts";

/** The secrets stay in variables, so that the rest can be kept in a script. */
const exampleCall = ({ endpoint }: AutomationWebhookCredential) => `BODY='{"order": 42}'
ID=$(openssl rand -hex 16); TIME=$(date +%s)
SIGNATURE=$(printf '%s.%s.%s' "$ID" "$TIME" "$BODY" |
  openssl dgst -sha256 -hmac "$SIGNING_SECRET" | sed 's/.* //')
curl ${endpoint} --data "$BODY" \\
  -H "Content-Type: application/json" -H "Authorization: Bearer $TOKEN" \\
  -H "X-Corvane-Delivery: $ID" -H "X-Corvane-Timestamp: $TIME" \\
  -H "X-Corvane-Signature: sha256=$SIGNATURE"`;

const exampleStart = (address: string) => `curl ${address} \\
  -H "Authorization: Bearer $TOKEN" -H "Idempotency-Key: $(openssl rand -hex 16)" \\
  -H "Content-Type: application/json" --data '{"payload": "Order 42"}'`;

function CredentialDialog({
  credential,
  onClose,
}: {
  readonly credential: AutomationWebhookCredential;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  useShownOnce();
  const { endpoint, token, signingSecret } = credential;
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large" onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{t("automation.webhook.title")}</DialogTitle>
          <DialogDescription>{t("automation.webhook.once")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="grid gap-4">
          {Object.entries({ endpoint, token, signingSecret }).map(([name, value]) => (
            <div key={name} className="grid gap-1.5">
              <p className="font-medium">{t(`automation.webhook.${name as "token"}`)}</p>
              <CopyableValue value={value} />
            </div>
          ))}
          <div className="grid gap-1.5">
            <p className="text-sm text-muted">{t("automation.webhook.signing")}</p>
            <CodeBlock language="bash" code={exampleCall(credential)} />
          </div>
        </DialogBody>
        <DialogFooter>
          <Button tone="primary" onClick={onClose}>
            {t("common.close")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

function Webhook({ automation, deliveries }: AutomationDetail) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const { mutate, isPending, credential, forgetCredential } = useWebhookCommand();
  const replay = useAutomationCommand();
  const { id: automationId } = automation;
  async function rotate() {
    const texts = { title: t("automation.webhook.rotate"), description: t("automation.webhook.rotateHint") };
    if (await confirm({ ...texts, dangerous: true })) mutate({ command: "rotate-webhook", automationId });
  }
  return (
    <>
      <SettingsSection title={t("automation.start.WEBHOOK")}>
        <SettingsRow label={t("automation.webhook.title")} description={t("automation.webhook.hint")}>
          {automation.hasWebhookSecrets ? (
            <Button busy={isPending} onClick={() => void rotate()}>
              {t("automation.webhook.rotate")}
            </Button>
          ) : (
            <Button busy={isPending} onClick={() => mutate({ command: "issue-webhook", automationId })}>
              {t("automation.webhook.issue")}
            </Button>
          )}
        </SettingsRow>
      </SettingsSection>
      <Section title={t("automation.webhook.calls")}>
        {deliveries.length === 0 ? (
          <p className="text-muted">{t("automation.webhook.noCalls")}</p>
        ) : (
          <ul className="divide-y divide-line rounded-lg border border-line">
            {deliveries.map(({ id, receivedAt, failureCode, excerpt, replayCount }) => (
              <li key={id} className="flex items-start gap-4 px-4 py-2.5">
                <div className="min-w-0 grow">
                  <p className="flex gap-3">
                    {format.dateTime(receivedAt)}
                    {replayCount > 0 && (
                      <span className="text-sm text-muted">
                        {t("automation.webhook.replayed", { count: replayCount })}
                      </span>
                    )}
                  </p>
                  {failureCode && (
                    <p className="text-danger-ink">{automationFailureText({ code: failureCode }, t)}</p>
                  )}
                  <p className="truncate font-mono text-sm text-muted">{excerpt}</p>
                </div>
                <Button
                  size="compact"
                  busy={replay.isPending}
                  onClick={() => replay.mutate({ command: "replay-webhook", automationId, deliveryId: id })}
                >
                  {t("automation.webhook.replay")}
                </Button>
              </li>
            ))}
          </ul>
        )}
      </Section>
      {credential && <CredentialDialog credential={credential} onClose={forgetCredential} />}
    </>
  );
}

/** How other programs start it. */
export function StartAccess(detail: AutomationDetail) {
  const t = useTranslate();
  const { startAddress, navigate } = useAutomations();
  const { id, triggers } = detail.automation;
  const has = (kind: string) => triggers.some((trigger) => trigger.kind === kind);
  return (
    <>
      {has("WEBHOOK") && <Webhook {...detail} />}
      {has("API") && (
        <SettingsSection title={t("automation.start.API")}>
          <SettingsRow stacked label={t("automation.api.address")} description={t("automation.api.hint")}>
            <CodeBlock language="bash" code={exampleStart(startAddress(id))} />
          </SettingsRow>
          <SettingsRow label={t("automation.api.token")} description={t("automation.api.tokenHint")}>
            <Button onClick={() => navigate("/settings?tab=tokens")}>{t("automation.api.openTokens")}</Button>
          </SettingsRow>
        </SettingsSection>
      )}
    </>
  );
}
