import path from "node:path";
import { lazy } from "../../../shared/async/lazy.ts";
import { recordDesktopError } from "../../diagnostics/log.ts";
import { attachmentStreams } from "../../files/fileScheme.ts";
import type { StartStep } from "../../lifecycle/host.ts";

export const workMessageClipboard: StartStep = {
  name: "work message clipboard",
  run(host) {
    const { application, clipboard, images } = host.shell;
    host.services.workMessageClipboard = lazy(async () => {
      const { DesktopWorkMessageClipboard } = await import("./service.ts");
      const streams = await host.use(attachmentStreams).load();
      return new DesktopWorkMessageClipboard({
        root: path.join(application.paths.userData, "work-message-clipboard"),
        platform: application.platform,
        clipboard,
        images,
        readAttachment: streams.streamAttachment,
        report: (failure, workspaceId) =>
          void recordDesktopError("DESKTOP_WORK_MESSAGE_COPY_FAILED", failure, {
            route: "groupChats:copy-message",
            workspaceId,
          }),
      });
    });
  },
};
