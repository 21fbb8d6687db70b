import { createWriteStream } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { attachmentResponseName } from "@corvane/client-sdk/files/attachmentResponses.ts";
import type { DownloadedFile, WikiFileSources } from "../../main/personalWiki/entries.ts";
import { createPersonalWikiLegacyOfficeConverter } from "../../main/personalWiki/legacyOfficeConverter.ts";
import { createPersonalWikiService, type PersonalWikiService } from "../../main/personalWiki/service.ts";
import { attachmentStreams } from "../files/fileScheme.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { officeDocumentPreviewer, remoteOfficePreview } from "../workbench/files/start.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import { createExternalMarkdownDocuments } from "./externalDocuments.ts";
import type { PersonalWikiIndexes } from "./index/indexes.ts";
import { runPinnedMarkItDown } from "./markItDown.ts";
import { convertPersonalWikiOfficeFile } from "./officeConversion.ts";
import type { LocationRules } from "./repository/locations.ts";
import { createRepositoryPort } from "./repository/port.ts";
import { SOURCE_UNAVAILABLE } from "./repository/notes.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";
import { externalMarkdownWindow } from "./tokens.ts";
import { syncMarkdownVault } from "./vault.ts";

/** The extension stays, since it says whether the file is converted. */
async function withDownload<Result>(
  response: Response,
  displayName: string | undefined,
  use: (file: DownloadedFile) => Promise<Result>,
): Promise<Result> {
  if (response.status !== 200 || !response.body) {
    await response.body?.cancel();
    throw new Error(SOURCE_UNAVAILABLE);
  }
  const name = attachmentResponseName(response.headers.get("Content-Disposition"), displayName);
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-wiki-attachment-"));
  try {
    const file = path.join(folder, `source${path.extname(name)}`);
    await pipeline(Readable.fromWeb(response.body), createWriteStream(file, { flags: "wx", mode: 0o600 }));
    return await use({ name, path: file });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const workspaceFiles =
  (host: DesktopHost): WikiFileSources["withWorkspaceFile"] =>
  async (workspaceId, fileId, displayName, use) => {
    const streams = await host.use(attachmentStreams).load();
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
  const { userData } = host.shell.application.paths;
  const convertLegacy = createPersonalWikiLegacyOfficeConverter(baseUrl, identity);
  return createPersonalWikiService({
    client,
    identity,
    store: new JsonDesktopPersonalWikiRepositoryStore(path.join(userData, "personal-wiki-repositories")),
    port: createRepositoryPort({
      shell: host.shell,
      rules,
      indexes,
      previewDocument: host.use(officeDocumentPreviewer),
      remoteOfficePreview: host.find(remoteOfficePreview),
      convertOffice: async (source, { locale, workspaceId }) => {
        await host.searchPath;
        return convertPersonalWikiOfficeFile(source, locale, runPinnedMarkItDown, (request) =>
          convertLegacy(workspaceId, request),
        );
      },
    }),
    external: createExternalMarkdownDocuments((sourceId, title) =>
      host.use(externalMarkdownWindow)(sourceId, title),
    ),
    resolveResource: async (request) =>
      (await host.use(workbenchRuntime).load()).workbench.resolveResourcePath(request),
    withWorkspaceFile: workspaceFiles(host),
    async syncVault(actorId, workspaceId, snapshot) {
      const root = path.join(userData, "personal-wiki-vaults", actorId, workspaceId);
      await syncMarkdownVault(root, snapshot);
      return snapshot.pages.length > 0 ? root : undefined;
    },
  });
}
