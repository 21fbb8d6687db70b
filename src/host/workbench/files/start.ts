/*
 * Registers one start step that offers the workbench's file services to the host without building
 * them. The step hands out a lazy value whose load imports the implementation module and creates
 * the ports and the preview server. The directories service and the quit hook go through that same
 * value, and the optional collaborators are looked up in the host only when a call needs them.
 */
import type { LegacyProjectLookup } from "../../../main/directories/ports.ts";
import { lazy, type Lazy } from "../../../shared/async/lazy.ts";
import { desktopAuth } from "../../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../../lifecycle/host.ts";
import { ownerDirectory } from "../../ownerData/removal.ts";
import type {
  DelegatedPreviewMirror,
  OfficeDocumentPreviewer,
  RemoteOfficePreviewPort,
} from "./resourcePort.ts";
import type { WorkbenchFiles } from "./workbenchFiles.ts";

const UNAVAILABLE = "IPC_CAPABILITY_UNAVAILABLE";

export const workbenchFiles = serviceToken<Lazy<WorkbenchFiles>>(UNAVAILABLE);

// Optional collaborators. Each is looked up when it is needed, so any step may provide it.
export const legacyProjectLookup = serviceToken<LegacyProjectLookup>(UNAVAILABLE);
export const officeDocumentPreviewer = serviceToken<OfficeDocumentPreviewer>(UNAVAILABLE);
export const remoteOfficePreview = serviceToken<RemoteOfficePreviewPort>(UNAVAILABLE);
export const delegatedPreviewMirror = serviceToken<DelegatedPreviewMirror>(UNAVAILABLE);

export const workbenchFileServices: StartStep = {
  name: "workbench files",
  run(host) {
    const files = lazy(async () => {
      const { createWorkbenchFiles } = await import("./workbenchFiles.ts");
      return createWorkbenchFiles(host.shell, {
        loadIdentity: host.use(desktopAuth).service.loadWorkbenchIdentity,
        // Without a registered lookup, or when the lookup yields nothing, the answer is null, so
        // callers have a single "not found" value to handle.
        findLegacyProject: async (owner, path) => host.find(legacyProjectLookup)?.(owner, path) ?? null,
        previewers: () => ({
          previewOfficeDocument: host.find(officeDocumentPreviewer),
          remoteOfficePreview: host.find(remoteOfficePreview),
          mirrorDelegatedToolImagePreviews: host.find(delegatedPreviewMirror),
        }),
      });
    });
    // These spell the same folders that createWorkbenchFiles joins to the user data path, so a
    // folder renamed there must be renamed here too.
    for (const area of [
      "workbench/attachment-origins",
      "work-messages/attachment-origins",
      "workbench/project-directory-grants-v1",
    ])
      host.memberFolder(area, ownerDirectory);
    host.provide(workbenchFiles, files);
    host.services.directories = lazy(async () => (await files.load()).workbench.directories);
    // Goes through ifLoaded rather than load, so that quitting doesn't create the services just to
    // close their preview server.
    host.quit.atOnce.push(() => files.ifLoaded(({ webPreview }) => webPreview.close()));
  },
};
