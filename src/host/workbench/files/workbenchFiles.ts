/*
 * Builds the file ports of two workbenches from one desktop shell. Each set gets its own directory
 * authorizer, attachment port and resource port, while both resource ports use the same web
 * preview server. That server is also returned by itself, so that its owner can close it. Only the
 * first workbench receives a grant store and the lookup for legacy projects.
 */
import path from "node:path";
import { DirectoryAuthorizer } from "../../../main/directories/authorizer.ts";
import { desktopInstallationRoot } from "../../../main/directories/paths.ts";
import type { LegacyProjectLookup, ProjectGrantStore } from "../../../main/directories/ports.ts";
import type { WorkbenchAttachmentPort, WorkbenchResourcePort } from "../../../main/workbench/filePorts.ts";
import { ShellDirectoryPort } from "../../directories/directoryPort.ts";
import { ProjectDirectoryGrants } from "../../directories/projectGrants.ts";
import { ShellWorkbenchAttachmentPort } from "./attachments/attachmentPort.ts";
import { ShellWorkbenchResourcePort, type ResourcePortCollaborators } from "./resourcePort.ts";
import { ShellWorkbenchWebPreviewServer, type PreviewIdentityLoader } from "./webPreview/server.ts";

/** One workbench's access to files. A directory approved for one is not thereby approved for the other. */
export interface WorkbenchFilePorts {
  readonly directories: DirectoryAuthorizer;
  readonly attachments: WorkbenchAttachmentPort;
  readonly resources: WorkbenchResourcePort;
}

export interface WorkbenchFiles {
  readonly workbench: WorkbenchFilePorts;
  readonly messageWorkbench: WorkbenchFilePorts;
  readonly webPreview: ShellWorkbenchWebPreviewServer;
}

interface WorkbenchFilesOptions extends Pick<ResourcePortCollaborators, "previewers"> {
  readonly loadIdentity?: PreviewIdentityLoader;
  readonly findLegacyProject?: LegacyProjectLookup;
}

export function createWorkbenchFiles(
  shell: ResourcePortCollaborators["shell"],
  { loadIdentity, findLegacyProject, previewers }: WorkbenchFilesOptions = {},
): WorkbenchFiles {
  // When packaged, the root is derived from the platform, the executable and the resources.
  // Otherwise it is just the folder that holds the executable.
  const { packaged, platform, paths } = shell.application;
  // A checkout has no bundle: two levels above its resources lie the developer's other projects.
  const installationRoot = packaged
    ? desktopInstallationRoot(platform, paths.executable, paths.resources)
    : path.dirname(paths.executable);
  const webPreview = new ShellWorkbenchWebPreviewServer(loadIdentity);

  // `area` is the folder below the user data in which this workbench keeps its attachment origins,
  // for example "work-messages/attachment-origins". Two workbenches with the same area would share
  // that folder.
  function filePorts(
    area: string,
    grants?: ProjectGrantStore,
    findLegacy?: LegacyProjectLookup,
  ): WorkbenchFilePorts {
    const directoryPort = new ShellDirectoryPort(shell, paths.home, paths.userData);
    const origins = path.join(paths.userData, area, "attachment-origins");
    // The same attachment port is returned and given to the resource port, so both work with one
    // instance.
    const attachments = new ShellWorkbenchAttachmentPort(shell.dialogs, origins);
    return {
      directories: new DirectoryAuthorizer(directoryPort, true, [installationRoot], grants, findLegacy),
      attachments,
      resources: new ShellWorkbenchResourcePort({ shell, webPreview, attachments, previewers }),
    };
  }

  // This folder and the origins folders are also listed by the start step, which registers them
  // with the host, so the names must agree.
  const grants = new ProjectDirectoryGrants(
    path.join(paths.userData, "workbench", "project-directory-grants-v1"),
  );
  return {
    workbench: filePorts("workbench", grants, findLegacyProject),
    messageWorkbench: filePorts("work-messages"),
    webPreview,
  };
}
