/*
 * Tells the member that an automatic approval needs them, and opens its cloud desktop in a dialog.
 * A query looks for a pending request while the document tab is visible; its requestId brings up
 * the notice, whose button starts the connection. The view that comes back is kept in local state,
 * which is what opens the dialog, so the dialog doesn't depend on the request still pending.
 */
import type { AutoApprovalDesktopView } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../../components/overlays/Dialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SandboxedFrame } from "../../preview/SandboxedFrame.tsx";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { TODOS_KEY } from "../keys.ts";
import type { UnifiedTodoSource } from "./port.ts";

/** An automatic approval may need its member on the cloud desktop that it works on. */
export function ApprovalDesktop({
  source: { key, cloudDesktopSource, onChanged },
}: {
  readonly source: UnifiedTodoSource;
}) {
  const t = useTranslate();
  // Undefined means closed. Closing the dialog drops the view, so opening it again takes a new
  // connection.
  const [desktop, setDesktop] = useState<AutoApprovalDesktopView>();
  // The function is handed over without its object, so an implementation of pending can't rely on
  // `this`.
  const pending = useQuery({
    key: [...TODOS_KEY, key, "desktop"],
    enabled: useDocumentTabVisible(),
    invalidateOn: [onChanged],
    load: cloudDesktopSource.pending,
  }).data;
  // A rejected connection leaves the dialog closed and uses the fallback message. A call that
  // succeeds can still return a view that isn't connected or has no url; the dialog then opens
  // with the failure text in place of the frame.
  const connect = useMutation(() => cloudDesktopSource.connect(pending?.requestId), {
    errors: { fallback: "cloudSandbox.desktopFailed" },
    onSuccess: setDesktop,
  });
  return (
    <>
      {pending?.requestId !== undefined && (
        <Alert tone="info" className="mb-2">
          {t("todayHome.unifiedTodos.desktopPending")}{" "}
          <TextButton disabled={connect.isPending} onClick={() => connect.mutate()}>
            {t("common.open")}
          </TextButton>
        </Alert>
      )}
      {desktop && (
        <Dialog open onOpenChange={() => setDesktop(undefined)}>
          <DialogContent size="wide" aria-describedby={undefined} className="h-150 overflow-hidden">
            <DialogHeader className="border-b border-line">
              <DialogTitle>{t("cloudSandbox.desktop")}</DialogTitle>
            </DialogHeader>
            {desktop.state === "connected" && desktop.url !== undefined ? (
              <SandboxedFrame followsTheme title={t("cloudSandbox.desktop")} url={desktop.url} />
            ) : (
              <Alert className="m-3">{t("cloudSandbox.desktopFailed")}</Alert>
            )}
          </DialogContent>
        </Dialog>
      )}
    </>
  );
}
