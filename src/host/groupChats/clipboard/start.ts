/*
 * Registers the service that copies messages with their files. The start step fixes the cache root
 * and takes what it needs from the shell, but imports the service and loads the attachment streams
 * only when the lazy value is loaded. Downloads then run through those streams.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { lazy } from "../../../shared/async/lazy.ts";
import { recordDesktopError } from "../../diagnostics/log.ts";
import { attachmentStreams } from "../../files/fileScheme.ts";
import type { StartStep } from "../../lifecycle/host.ts";

export const workMessageClipboard: StartStep = {
  name: "work message clipboard",
  run(host) {
    const { application, clipboard, images } = host.shell;
    // The system has one clipboard, and the copy on it doesn't say whose message it was.
    const root = host.memberFolder("work-message-clipboard", async (_owner, folder) =>
      (await readdir(folder).catch(() => [])).map((copy) => path.join(folder, copy)),
    );
    host.services.workMessageClipboard = lazy(async () => {
      const { DesktopWorkMessageClipboard } = await import("./service.ts");
      const streams = await host.use(attachmentStreams).load();
      return new DesktopWorkMessageClipboard({
        root,
        platform: application.platform,
        clipboard,
        images,
        readAttachment: streams.streamAttachment,
        // Nothing waits for the log entry, so a copy's failure reaches its caller without delay.
        report: (failure, workspaceId) =>
          void recordDesktopError("DESKTOP_WORK_MESSAGE_COPY_FAILED", failure, {
            route: "groupChats:copy-message",
            workspaceId,
          }),
      });
    });
  },
};
