import path from "node:path";
import { matchLocale } from "@corvane/localization/locales.ts";
import type { ShellWebPage } from "../../../../platform/desktop-shell/index.ts";
import { lazy } from "../../../shared/async/lazy.ts";
import { resolveWorkflowRecorderRoot } from "../../configuration/configuration.ts";
import type { StartStep } from "../../lifecycle/host.ts";
import { showDesktopWindow } from "../../window/desktopWindow.ts";
import { surfaceWindows } from "../../window/surfaceWindow.ts";
import { bindRecorderPage } from "./tokens.ts";

export const workflowRecorderControl: StartStep = {
  name: "workflow recorder's floating window",
  async run(host) {
    const { shell, environment } = host;
    const { application, displayMedia, dialogs } = shell;
    const root = resolveWorkflowRecorderRoot(
      application.paths.userData,
      environment["CORVANE_WORKFLOW_RECORDER_ROOT"],
    );
    const control = lazy(async () => {
      const [{ ShellWorkflowRecorderControlWindowManager }, { WindowsWorkflowInputCaptureService }] =
        await Promise.all([import("./windowManager.ts"), import("../windows/inputCapture.ts")]);
      const manager = new ShellWorkflowRecorderControlWindowManager({
        windows: host.use(surfaceWindows),
        mainWindow: () => host.mainWindow,
        allWindows: () => shell.windows(),
        showMainWindow: () => showDesktopWindow(host),
        positionFile: path.join(root, "control-window.json"),
        createInputCapture: (onInput) => new WindowsWorkflowInputCaptureService(onInput),
        stopSpeech: (sessionId) => host.services.workflowRecorderSpeech?.current?.stop(sessionId),
      });
      if (host.mainWindow) manager.bind(host.mainWindow.page);
      return manager;
    });
    host.services.workflowRecorderControl = control;
    host.provide(bindRecorderPage, (page: ShellWebPage) => control.current?.bind(page));
    host.identityFollowers.push({
      failureCode: "WORKFLOW_RECORDER_CONTROL_FAILED",
      reconcile: (state) => control.current?.reconcile(state),
    });
    host.quit.cleanup.push(() => control.current?.dispose());

    if (!displayMedia) return;
    const { installWorkflowRecorderDisplayMediaHandler } = await import("./displayMedia.ts");
    installWorkflowRecorderDisplayMediaHandler({
      displayMedia,
      dialogs,
      locale: () => matchLocale(application.preferredLanguages()),
      mainWindow: () => host.mainWindow,
    });
  },
};
