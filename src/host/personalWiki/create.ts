/*
 * Assembles the personal wiki service from what the host offers: identity and client, places under
 * the user data folder, a repository port with previews and Office conversion, and windows for
 * Markdown files outside the wikis. The attachment streams and the workbench are loaded inside the
 * callbacks, when a request needs them, and not while the service is created.
 */
import type { WikiFileSources } from "../../main/personalWiki/entries.ts";
import { createPersonalWikiLegacyOfficeConverter } from "../../main/personalWiki/legacyOfficeConverter.ts";
import { createPersonalWikiService, type PersonalWikiService } from "../../main/personalWiki/service.ts";
import { attachmentStreams } from "../files/fileScheme.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { surfaceWindows } from "../window/surfaceWindow.ts";
import { officeDocumentPreviewer, remoteOfficePreview } from "../workbench/files/start.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import { createExternalMarkdownDocuments } from "./externalDocuments.ts";
import { ShellExternalMarkdownWindowManager } from "./externalMarkdownWindow.ts";
import type { PersonalWikiIndexes } from "./index/indexes.ts";
import { runPinnedMarkItDown } from "./markItDown.ts";
import { wikiPlaces } from "./ownerData.ts";
import { convertPersonalWikiOfficeFile } from "./officeConversion.ts";
import type { LocationRules } from "./repository/locations.ts";
import { createRepositoryPort } from "./repository/port.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";
import { syncMarkdownVault } from "./vault.ts";
import { withDownload } from "./withDownload.ts";

/**
 * Takes the host first, and returns the function in the shape that the service expects.
 */
const workspaceFiles =
  (host: DesktopHost): WikiFileSources["withWorkspaceFile"] =>
  async (workspaceId, fileId, displayName, use) => {
    const streams = await host.use(attachmentStreams).load();
    // Without a display name the field is left out altogether, not passed as undefined.
    const filename = displayName === undefined ? {} : { filename: displayName };
    const response = await streams.streamAttachment(workspaceId, fileId, { inline: false, ...filename });
    return withDownload(response, displayName, use);
  };

export function createPersonalWiki(
  host: DesktopHost,
  indexes: PersonalWikiIndexes,
  rules: LocationRules,
): PersonalWikiService {
  const { client, baseUrl, service: identity } = host.use(desktopAuth);
  const places = wikiPlaces(host.shell.application.paths.userData);
  // One converter serves all workspaces; each conversion passes its own workspace id below.
  const convertLegacy = createPersonalWikiLegacyOfficeConverter(baseUrl, identity);
  return createPersonalWikiService({
    client,
    identity,
    store: new JsonDesktopPersonalWikiRepositoryStore(places.repositories),
    port: createRepositoryPort({
      shell: host.shell,
      rules,
      indexes,
      previewDocument: host.use(officeDocumentPreviewer),
      remoteOfficePreview: host.find(remoteOfficePreview),
      convertOffice: async (source, { locale, workspaceId }) => {
        // Only the waiting matters, the value isn't used: no conversion starts before the host's
        // search path is settled.
        await host.searchPath;
        return convertPersonalWikiOfficeFile(source, locale, runPinnedMarkItDown, (request) =>
          convertLegacy(workspaceId, request),
        );
      },
    }),
    external: createExternalMarkdownDocuments(
      new ShellExternalMarkdownWindowManager(host.use(surfaceWindows), host.shell.application.platform),
    ),
    resolveResource: async (request) =>
      (await host.use(workbenchRuntime).load()).workbench.resolveResourcePath(request),
    withWorkspaceFile: workspaceFiles(host),
    // The sync runs for an empty snapshot, too, so that the folder can follow the wiki when its
    // last page goes. The root is returned after the sync has ended, and only if there is
    // something in it: three pages give the folder, none gives undefined.
    async syncVault(actorId, workspaceId, snapshot) {
      const root = places.vault({ actorId, workspaceId });
      await syncMarkdownVault(root, snapshot);
      return snapshot.pages.length > 0 ? root : undefined;
    },
  });
}
