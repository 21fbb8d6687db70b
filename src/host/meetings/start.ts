/*
 * Sets up meetings for the host: a service that is loaded on first use, the windows that show
 * meetings, and their ties to sign-in, realtime and quitting. Realtime messages pass through an
 * interceptor to the windows, and identity changes reach the windows first and then the service,
 * if it has been loaded. The service and the windows refer to each other, so the windows are built
 * first and look the service up when a URL is checked. A main window's page that exists by now is
 * bound here, later ones through the provided function.
 */
import path from "node:path";
import type { ShellWebPage } from "../../../platform/desktop-shell/index.ts";
import { desktopMeetingApiOrigin } from "../../main/meetings/apiOrigin.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { persistDesktopDiagnostic } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { createExternalUrlPolicy } from "../window/externalOpener.ts";
import { mayFollow } from "../window/configureWindow.ts";
import { installExternalNavigation } from "../window/navigation.ts";
import { showDesktopWindow } from "../window/desktopWindow.ts";
import { surfaceWindows } from "../window/surfaceWindow.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { ShellMeetingWindows } from "./meetingWindows.ts";
import { bindMeetingPage, meetingsService, meetingWindows } from "./tokens.ts";

function createService(host: DesktopHost, apiUrl: string, windows: ShellMeetingWindows) {
  // The callback uses service from the statement below, so it must not run before that constant is
  // set.
  const captureRoot = host.memberFolder("meeting-capture", async (owner, folder) => [
    path.join(folder, (await service.load()).forgetCapture(owner)),
  ]);
  const service = lazy(async () => {
    const [
      { DesktopMeetingsService },
      { MeetingCaptureJournal },
      { createProxiedSocket },
      { saveDesktopAttachment },
    ] = await Promise.all([
      import("../../main/meetings/service.ts"),
      import("./captureJournal.ts"),
      import("./proxiedSocket.ts"),
      import("../files/attachmentSaving.ts"),
    ]);
    return new DesktopMeetingsService({
      apiUrl,
      identity: host.use(desktopAuth).service,
      // Looked up at each call, so a replaced global fetch takes effect here too.
      fetchImpl: (...request) => globalThis.fetch(...request),
      openJournal: (name) => new MeetingCaptureJournal(path.join(captureRoot, name)),
      createSocket: createProxiedSocket(host),
      reportSlow: (event) =>
        void persistDesktopDiagnostic({
          level: "warning",
          code: "MEETING_AUDIO_ACK_SLOW",
          message: JSON.stringify(event),
        }),
      async save(filename, content) {
        const asking = windows.downloadOwner;
        // A save from a window that has since gone or been hidden is dropped with false, while
        // without such a window the main one becomes the owner.
        if (asking && (asking.destroyed || !asking.visible)) return false;
        return saveDesktopAttachment(host.shell, filename, content, { owner: asking ?? host.mainWindow });
      },
    });
  });
  return service;
}

export const meetings: StartStep = {
  name: "meetings",
  after: [realtime],
  run(host) {
    const { baseUrl, service: identity } = host.use(desktopAuth);
    // Both must hold: a packaged development variant doesn't count as development here.
    const isDevelopment = !host.shell.application.packaged && host.identity.variant === "development";
    const apiUrl = desktopMeetingApiOrigin(
      baseUrl,
      host.environment.CORVANE_DEV_MEETING_API_URL,
      isDevelopment,
    );
    const { hub, interceptors } = host.use(hostRealtime);

    const notices = lazy(async () => {
      const { createRecordingNotices } = await import("./recordingNotices.ts");
      return createRecordingNotices(host);
    });
    const windows = new ShellMeetingWindows({
      windows: host.use(surfaceWindows),
      auth: () => identity.localStatus(),
      realtime: {
        subscribe: async (request) => (await hub.load()).subscribe(request),
        unsubscribe: async (id) => (await hub.load()).unsubscribe(id),
      },
      configure: (window) =>
        installExternalNavigation(window, {
          externalUrls: createExternalUrlPolicy(host.shell),
          mayFollow: mayFollow(host),
          controlPlaneUrl: host.use(applicationEndpoints).apiUrl,
          // The constant service is set further down, so this must not run while the windows are
          // being constructed. A service that isn't loaded counts as a no, and isn't loaded for
          // the question.
          isTrustedPreview: (url) =>
            [service, host.services.knowledgeCenter].some((each) => each?.current?.isOfficeFrameUrl(url)),
        }),
      showMainWindow: () => showDesktopWindow(host),
      // A failed load of the notices is swallowed: nobody awaits this promise, and its rejection
      // would go unhandled.
      problemChanged: (problem, locale) =>
        void notices.load().then(
          (tell) => tell(problem, locale),
          () => undefined,
        ),
    });
    const service = createService(host, apiUrl, windows);
    host.services.meetings = service;
    host.provide(meetingsService, service);
    host.provide(meetingWindows, windows);
    host.provide(
      workbenchPorts.meetings,
      lazy(async () => {
        const { isWorkbenchMeetingQuestion, readWorkbenchMeetingContext } =
          await import("@corvane/client-sdk/meetings/workbenchContext.ts");
        return {
          isWorkbenchMeetingQuestion,
          async readWorkbenchMeetingContext(workspaceId, meetingId, prompt, signal) {
            const loaded = await service.load();
            return readWorkbenchMeetingContext(
              (command) => loaded.request(workspaceId, command, signal),
              meetingId,
              prompt,
            );
          },
        };
      }),
    );

    interceptors.push((message) => windows.deliver(message));
    host.identityFollowers.push({
      failureCode: "MEETING_RECONCILE_FAILED",
      reconcile(state) {
        windows.reconcile(state);
        // Through current, a change of sign-in doesn't load a service that isn't loaded yet.
        service.current?.reconcile(state);
      },
    });
    host.quit.atOnce.push(() => windows.clear());

    // The main window holds the microphone. When its page goes, what was recorded is saved and can be continued.
    const bind = (page: ShellWebPage) => {
      windows.bind(page);
      // Read at the time of the event: a service that isn't loaded has no capture to release.
      const release = () => service.current?.releaseCapture();
      for (const event of ["navigated", "process-gone", "destroyed"] as const) page.on(event, release);
    };
    host.provide(bindMeetingPage, bind);
    // The main window may exist before this step runs, in which case its page is bound at once.
    if (host.mainWindow) bind(host.mainWindow.page);
  },
};
