/*
 * Leads the user through connecting a channel, from scanning a code to the finished connection. It
 * holds no step counter: each render derives the step from the failure text and the snapshot, so
 * it moves on when the caller passes a newer snapshot. Only the verification form keeps state,
 * namely the typed code. Starting again, verifying and closing are left to the callbacks.
 */
import type { AssistantChannelSnapshot } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { MessageKey } from "@corvane/localization";
import { useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { QrCode } from "./QrCode.tsx";

interface ConnectDialogProps {
  readonly name: string;
  /**
   * Undefined while a new authorization is being requested; the dialog then shows the waiting step
   * unless there is a failure.
   */
  readonly snapshot: AssistantChannelSnapshot | undefined;
  readonly busy: boolean;
  /** Worded. */
  readonly failure: string | undefined;
  readonly onBegin: () => void;
  readonly onVerify: (code: string) => void;
  readonly onClose: () => void;
}

function VerificationForm({ busy, onVerify }: Pick<ConnectDialogProps, "busy" | "onVerify">) {
  const t = useTranslate();
  const [code, setCode] = useState("");
  // NFKC turns full-width digits into ASCII ones before everything else is stripped, so "１２ 3-4"
  // gives 1234. The field keeps showing the text as typed; only these digits, at most 16, are
  // sent.
  const digits = code.normalize("NFKC").replace(/\D/g, "").slice(0, 16);
  return (
    <form
      className="flex w-full items-end gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        if (digits) onVerify(digits);
      }}
    >
      <Field label={t("assistantChannels.connect.digits")} className="grow">
        <Input
          autoFocus
          inputMode="numeric"
          autoComplete="one-time-code"
          value={code}
          onChange={(event) => setCode(event.target.value)}
        />
      </Field>
      <Button type="submit" tone="primary" busy={busy} disabled={!digits}>
        {t("common.confirm")}
      </Button>
    </form>
  );
}

/** The steps from the code on the screen to the first message on the phone. */
export function ConnectDialog(props: ConnectDialogProps) {
  const { name, snapshot, busy, failure, onBegin, onClose } = props;
  const t = useTranslate();
  const state = snapshot?.state;
  const [url, bindingCode] = [snapshot?.authorization?.url, snapshot?.bindingCode];

  // The order of the checks matters, and whatever none of them accepts ends at the spinner.
  function step(): { readonly description: MessageKey; readonly content: ReactNode } {
    // Comes first because a failed request can leave a snapshot in another state, which would hide
    // the error. During a new attempt the spinner replaces the alert and the button, so the
    // request cannot be sent twice from here.
    if (failure !== undefined || state === "DISCONNECTED" || state === "ERROR")
      return {
        description: "assistantChannels.connect.again",
        content: busy ? (
          <Spinner />
        ) : (
          <>
            <Alert>{failure ?? t("assistantChannels.hint.scanExpired")}</Alert>
            <Button tone="primary" onClick={onBegin}>
              {t("assistantChannels.connect.newCode")}
            </Button>
          </>
        ),
      };
    // The state alone is not enough: until the address has arrived there is nothing to draw, and
    // the step falls through to the spinner.
    if (state === "AWAITING_SCAN" && url)
      return {
        description: "assistantChannels.connect.scan",
        content: <QrCode text={url} label={t("assistantChannels.connect.code", { name })} />,
      };
    if (state === "AWAITING_VERIFICATION")
      return { description: "assistantChannels.connect.verify", content: <VerificationForm {...props} /> };
    // Likewise waits for the binding code, which is shown as text to copy.
    if (state === "AWAITING_BINDING" && bindingCode)
      return {
        description: "assistantChannels.connect.bind",
        content: (
          <p className="flex items-center gap-2 rounded-lg bg-fill py-2 pr-2 pl-4 font-mono text-lg">
            {bindingCode}
            <CopyButton text={bindingCode} />
          </p>
        ),
      };
    if (state === "CONNECTED")
      return {
        description: "assistantChannels.connect.done",
        content: <Alert tone="success">{t("assistantChannels.connect.try", { name })}</Alert>,
      };
    // Only the presence of handoffUntil counts, not its time. It changes the wording from waiting
    // to moving.
    const isMoving = snapshot?.handoffUntil !== undefined;
    return {
      description: isMoving ? "assistantChannels.hint.moving" : "assistantChannels.connect.waiting",
      content: <Spinner />,
    };
  }
  const { description, content } = step();
  // Always open while mounted, so the caller closes it by no longer rendering it. Closing cancels
  // nothing here; it only calls onClose.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent size="small">
        <DialogHeader>
          <DialogTitle>{t("assistantChannels.connect.title", { name })}</DialogTitle>
          <DialogDescription>{t(description, { name })}</DialogDescription>
        </DialogHeader>
        <DialogBody>
          <div className="flex min-h-52 flex-col items-center justify-center gap-4">{content}</div>
        </DialogBody>
        {state === "CONNECTED" && (
          <DialogFooter>
            <Button tone="primary" onClick={onClose}>
              {t("common.close")}
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  );
}
