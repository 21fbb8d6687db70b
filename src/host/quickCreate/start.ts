/*
 * Registers the quick create service and, behind a second lazy loader, the development input that
 * it may ask for. Creating the service therefore doesn't yet load the command, the package reader
 * or the host program's resources. The step also provides `projectsChanged`, through which other
 * steps report a changed workspace.
 */
import path from "node:path";
import { DEVELOPMENT_COMMAND_PATH } from "@corvane/client-sdk/quickCreate/development.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { workbenchFiles } from "../workbench/files/start.ts";
import { projectsChanged, workItemAttachmentsService, workItemsCore } from "../workItems/tokens.ts";

async function createDevelopmentInput(host: DesktopHost) {
  // The last entry, `host.searchPath`, is awaited but its value isn't taken: `host.environment` is
  // read only after it has settled. One failing entry fails the whole creation.
  const [
    { createDesktopDevelopmentInputService },
    { developmentCommand },
    { readScanFiles },
    files,
    resources,
    attachments,
  ] = await Promise.all([
    import("../../main/developmentInput/service.ts"),
    import("./developmentCommand.ts"),
    import("./developmentPackage.ts"),
    host.use(workbenchFiles).load(),
    host.use(hostProgramResources).load(),
    host.use(workItemAttachmentsService).load(),
    host.searchPath,
  ]);
  // The script is found relative to the folder of the agent runtime, so both must be delivered
  // together.
  const script = path.join(path.dirname(resources.agenticRuntimePath), DEVELOPMENT_COMMAND_PATH);
  return createDesktopDevelopmentInputService({
    directories: files.workbench.directories,
    identity: host.use(desktopAuth).service,
    command: developmentCommand(resources.agenticNodePath, script, host.environment),
    readScanFiles,
    uploadAttachment: attachments.uploadAttachment,
  });
}

export const quickCreate: StartStep = {
  name: "quick create",
  run(host) {
    const development = lazy(() => createDevelopmentInput(host));
    const service = lazy(async () => {
      const { createDesktopQuickCreateService } = await import("../../main/quickCreate/service.ts");
      return createDesktopQuickCreateService(await host.use(workItemsCore).load(), async () =>
        development.load(),
      );
    });
    host.services.quickCreate = service;
    // `current` is used instead of `load`, so a change doesn't create the service merely to
    // invalidate it.
    host.provide(projectsChanged, (workspaceId) => service.current?.invalidate(workspaceId));
  },
};
