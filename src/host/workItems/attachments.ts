/*
 * Registers two lazily loaded attachment services on the host, so that running the step imports
 * neither implementation. Both loaders draw on one transport function, which takes the session
 * from the desktop sign-in and loads the work items core before anything is built on it.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { attachmentFrames, documentPreviews } from "../documents/tokens.ts";
import { attachmentStreams } from "../files/fileScheme.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workItemAttachmentsService, workItemsCore, workItemsService } from "./tokens.ts";

export const workItemAttachments: StartStep = {
  name: "work item attachments",
  run(host) {
    const { baseUrl, service: session } = host.use(desktopAuth);
    // A function and not a value, so that the core and the download code are loaded when a loader
    // runs, not at start-up.
    const transport = async () => ({
      core: await host.use(workItemsCore).load(),
      session,
      baseUrl,
      fetchImpl: (await import("../network/downloadFetch.ts")).downloadFetch,
    });
    const service = lazy(async () => {
      const [{ createWorkItemAttachmentsService }, { createAttachmentSavePort }] = await Promise.all([
        import("../../main/workItems/attachments/service.ts"),
        import("../files/attachmentSaving.ts"),
      ]);
      // The dependencies load one after another, the core first through the transport, and a
      // failure in one rejects the load.
      return createWorkItemAttachmentsService({
        ...(await transport()),
        items: await host.use(workItemsService).load(),
        previews: await host.use(documentPreviews).load(),
        frames: await host.use(attachmentFrames).load(),
        savePort: createAttachmentSavePort(host),
      });
    });
    host.services.workItemAttachments = service;
    host.provide(workItemAttachmentsService, service);
    // By itself, since the first avatar in the window needs it.
    host.provide(
      attachmentStreams,
      lazy(async () =>
        (await import("../../main/workItems/attachments/streams.ts")).attachmentStreams(await transport()),
      ),
    );
  },
};
