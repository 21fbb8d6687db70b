/*
 * Prepares the manager of the recorder's floating window as a start step. The manager is built
 * through `lazy`, with its modules imported in the callback, and the hooks for page events,
 * identity changes and quitting act on it only if it is there. Last comes the handler by which the
 * user picks a screen or window, where the shell has display media at all.
 */
import path from "node:path";
import { matchLocale } from "@corvane/localization/locales.ts";
import type { ShellWebPage } from "../../../../platform/desktop-shell/index.ts";
import { lazy } from "../../../shared/async/lazy.ts";
import { resolveWorkflowRecorderRoot } from "../../configuration/configuration.ts";
import type { StartStep } from "../../lifecycle/host.ts";
import { showDesktopWindow } from "../../window/desktopWindow.ts";
import { surfaceWindows } from "../../window/surfaceWindow.ts";
import { workflowRecordings } from "../start.ts";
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
    const abandonCaptures = () => host.find(workflowRecordings)?.current?.abandonCaptures();
    const control = lazy(async () => {
      const [{ ShellWorkflowRecorderControlWindowManager }, { WindowsWorkflowInputCaptureService }] =
        await Promise.all([import("./windowManager.ts"), import("../windows/inputCapture.ts")]);
      return new ShellWorkflowRecorderControlWindowManager({
        windows: host.use(surfaceWindows),
        // Functions, so that the manager asks for the windows as they are at each use.
        mainWindow: () => host.mainWindow,
        allWindows: () => shell.windows(),
        showMainWindow: () => showDesktopWindow(host),
        positionFile: path.join(root, "control-window.json"),
        createInputCapture: (onInput) => new WindowsWorkflowInputCaptureService(onInput),
        // Captures are abandoned first, without a wait; what stopping the speech returns is
        // awaited by the manager's `release`.
        abandon(sessionId) {
          abandonCaptures();
          return host.services.workflowRecorderSpeech?.current?.stop(sessionId);
        },
      });
    });
    host.services.workflowRecorderControl = control;

    function bind(page: ShellWebPage): void {
      // A navigation ends the recording just as a crash of the page does.
      for (const event of ["navigated", "process-gone", "destroyed"] as const) {
        page.on(event, () => {
          // It may not have got as far as its floating window.
          abandonCaptures();
          void control.ifLoaded((manager) => manager.release());
        });
      }
    }
    host.provide(bindRecorderPage, bind);
    // The main window may have been opened before this step; later ones are bound through the
    // token.
    if (host.mainWindow) bind(host.mainWindow.page);
    host.identityFollowers.push({
      failureCode: "WORKFLOW_RECORDER_CONTROL_FAILED",
      reconcile: (state) => control.current?.reconcile(state),
    });
    // Its promise also covers a position that is still being written.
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
