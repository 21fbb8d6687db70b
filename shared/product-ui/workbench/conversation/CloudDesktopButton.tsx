/*
 * Opens the desktop of the cloud sandbox in a dialog. Each click connects anew, and the dialog
 * exists only while the result is held in state, so closing it drops the address and the frame
 * together. A failed desktop shows an alert in place of the frame, one that is starting shows a
 * notice above it.
 */
import Monitor from "lucide-react/icons/monitor";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../../components/overlays/Dialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SandboxedFrame } from "../../preview/SandboxedFrame.tsx";
import { useScreen } from "../state/screen.ts";
import { connectCloudSandbox } from "../state/workingDirectory.ts";

/**
 * Derived from the call itself, so the state follows any change to its result.
 */
type Desktop = Awaited<ReturnType<typeof connectCloudSandbox>>;

/** The desktop's address is valid only while its lease is, so it is requested each time. */
export function CloudDesktopButton() {
  const t = useTranslate();
  const { screen } = useScreen();
  const [desktop, setDesktop] = useState<Desktop>();
  const [busy, setBusy] = useState(false);
  async function open() {
    setBusy(true);
    // A rejection goes to `screen.report` and not out of `open`, so the next line still runs and
    // the button does not stay busy.
    await connectCloudSandbox(screen).then(setDesktop, screen.report);
    setBusy(false);
  }
  return (
    <>
      <IconButton
        data-toggle="cloud-desktop"
        icon={Monitor}
        busy={busy}
        label={t("desktop.workbench.execution.cloudDesktop")}
        onClick={() => void open()}
      />
      {desktop && (
        <Dialog open onOpenChange={() => setDesktop(undefined)}>
          <DialogContent size="wide" aria-describedby={undefined} className="h-150 overflow-hidden">
            <DialogHeader className="border-b border-line">
              <DialogTitle>{t("cloudSandbox.desktop")}</DialogTitle>
            </DialogHeader>
            {desktop.desktopState === "STARTING" && (
              <Alert tone="info" className="m-3">
                {t("cloudSandbox.desktopStarting")}
              </Alert>
            )}
            {desktop.desktopState === "FAILED" ? (
              <Alert className="m-3">{t("cloudSandbox.desktopFailed")}</Alert>
            ) : (
              <SandboxedFrame followsTheme title={t("cloudSandbox.desktop")} url={desktop.desktopUrl} />
            )}
          </DialogContent>
        </Dialog>
      )}
    </>
  );
}
