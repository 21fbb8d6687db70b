/*
 * Serves the requests that read, write, rename, delete and add entries in opened wiki folders. A
 * request opens the repository for its workspace, puts what the page sent through the checks of
 * the inputs module, and leaves the file work to the port. After a change it waits for the index
 * refresh of the affected paths before it answers. Files from elsewhere reach the port as source
 * paths, either resolved from a conversation or downloaded just for the time of the copy.
 */
import { randomUUID } from "node:crypto";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { normalizeLocalFileReference } from "@corvane/client-sdk/text/linkTargets.ts";
import { isWorkbenchAudioAttachment } from "@corvane/client-sdk/workbench/mediaTools.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import {
  isUntitledNotePath,
  joinWikiPath,
  parentOfWikiPath,
} from "@corvane/client-sdk/personalWiki/paths.ts";
import type {
  personalWikiRequests,
  PersonalWikiReplyAttachment,
} from "../../shared/personalWiki/requests.ts";
import type { PersonalWikiDocument } from "../../shared/personalWiki/records.ts";
import type { PersonalWikiEntryKind } from "../../shared/personalWiki/wikiIndex.ts";
import type { WorkbenchResourceRequest } from "../../shared/workbench/inputs.ts";
import {
  checkedNote,
  localEntryKind,
  localEntryName,
  localMarkdown,
  localParentPath,
  localRelativePath,
  requireDateTime,
  requireUuid,
} from "./inputs.ts";
import type { NewWikiNote, PersonalWikiRepositoryPort, ScopedWikiRepository, WikiSource } from "./ports.ts";
import { SCOPE_DENIED, type PersonalWikiRepositories } from "./repositories.ts";

type Requests = GroupService<typeof personalWikiRequests>;

export interface DownloadedFile {
  readonly name: string;
  readonly path: string;
}

export interface WikiFileSources {
  /** The absolute path of a conversation's file, once the workbench has checked that it may be read. */
  readonly resolveResource: (request: WorkbenchResourceRequest) => Promise<string>;
  /** Downloads a file of the workspace for as long as `use` runs. */
  readonly withWorkspaceFile: <Result>(
    workspaceId: string,
    fileId: string,
    displayName: string | undefined,
    use: (file: DownloadedFile) => Promise<Result>,
  ) => Promise<Result>;
}

/**
 * What rename, delete and reveal accept. Creation passes a shorter list without FILE, because the
 * port's `createEntry` makes just folders and notes.
 */
const KINDS = ["DIRECTORY", "MARKDOWN", "FILE"] as const;
const IMAGE_EXTENSION = /\.(?:avif|gif|jpe?g|png|svg|webp)$/i;
const AUDIO_EXTENSION = /\.(?:mp3|m4a|wav|ogg|flac|aac|webm|opus|amr)$/i;

/**
 * Name and media type must agree. "photo.JPG" gives the extension "jpg", which maps to the subtype
 * "jpeg", so it needs "image/jpeg"; "photo.png" has no mapping and needs "image/png". The media
 * type is compared exactly, so a parameter or capital letters in it make this false.
 */
function isImage({ name, mediaType }: PersonalWikiReplyAttachment): boolean {
  const extension = IMAGE_EXTENSION.exec(name)?.[0].slice(1).toLowerCase();
  const subtypes = new Map<string, string>([
    ["jpg", "jpeg"],
    ["svg", "svg+xml"],
  ]);
  return extension !== undefined && mediaType === `image/${subtypes.get(extension) ?? extension}`;
}

/**
 * Names a copy by kind and position, not by its own name, so equal names can't collide: two PNG
 * images called "scan.png" in places 1 and 3 become "image-1.png" and "image-3.png". An item whose
 * name and type don't fit together as image or audio counts as "file".
 */
function assetOf(item: PersonalWikiReplyAttachment, number: number) {
  const isAudio = AUDIO_EXTENSION.test(item.name) && isWorkbenchAudioAttachment(item);
  const kind = isImage(item) ? "image" : isAudio ? "audio" : "file";
  // Just the last extension is kept, so "logs.tar.gz" gives ".gz". A name without one made of
  // letters and digits gets ".bin".
  const extension = /\.[a-z0-9]+$/i.exec(item.name)?.[0].toLowerCase() ?? ".bin";
  return { kind, name: `${kind}-${number}${extension}` };
}

/**
 * Escapes backslashes and brackets, so that a file name can't end the label of its link early, and
 * replaces line breaks, which could split the link.
 */
const linkLabel = (name: string) => name.replaceAll(/[\\[\]]/g, "\\$&").replaceAll(/[\r\n]/g, " ");

/** What pages do with the files of an opened folder. */
export function personalWikiEntries(
  repositories: PersonalWikiRepositories,
  port: PersonalWikiRepositoryPort,
  { resolveResource, withWorkspaceFile }: WikiFileSources,
) {
  const { open, refreshIndex, requests } = repositories;

  // The file itself is resolved at once, so one that may not be read fails here. Pictures are
  // resolved when `pictureAt` is called.
  const sourceOf = async (resource: WorkbenchResourceRequest): Promise<WikiSource> => ({
    sourcePath: await resolveResource(resource),
    // Only the path of the request changes. A picture that the file links to therefore passes
    // through the same check, with the same directory and bookmark, as the file.
    pictureAt: (href) =>
      resolveResource({ ...resource, path: normalizeLocalFileReference(href, resource.path) ?? "" }),
  });

  /** Copies of the attachments go into a folder beside the note, which links to them. */
  async function replyArchive(
    workspaceId: string,
    bodyMarkdown: string,
    attachments: readonly PersonalWikiReplyAttachment[],
    images: readonly PersonalWikiReplyAttachment[],
  ) {
    // One image whose name and type disagree refuses the whole archive before any file is
    // resolved. Attachments aren't held to this; `assetOf` just sorts them by kind.
    if (!images.every(isImage)) throw new Error("DESKTOP_PERSONAL_WIKI_ARCHIVE_IMAGE_INVALID");
    // The random part keeps archives under the same parent from sharing a folder.
    const assetDirectory = `_conversation-assets-${randomUUID()}`;
    // One count runs through attachments and then images, which keeps the names unique within the
    // folder: two attachments and one image get 1, 2 and 3.
    const items = [...attachments, ...images].map((item, index) => ({
      item,
      asset: assetOf(item, index + 1),
    }));
    // If one file can't be resolved, the whole archive fails and nothing has been written yet.
    const assets = await Promise.all(
      items.map(async ({ item, asset }) => {
        const { directory, directoryBookmark, path } = item;
        const source = await sourceOf({ workspaceId, directory, directoryBookmark, path });
        return { ...source, name: asset.name };
      }),
    );
    // The links must use the same folder and asset names that the port receives, or they would
    // lead nowhere. Images and audio get the "!" of an embed, other files a plain link: "plan.pdf"
    // in second place is labelled "plan.pdf" and leads to "file-2.pdf".
    const references = items.map(
      ({ item, asset: { kind, name } }) =>
        `${kind === "file" ? "" : "!"}[${linkLabel(item.name)}](<${assetDirectory}/${name}>)`,
    );
    return {
      assetDirectory,
      assets,
      bodyMarkdown: [bodyMarkdown.trimEnd(), ...references].join("\n\n"),
    };
  }

  /** The folder may have gone with the note whose text it is; the next one above then takes the copy. */
  async function addCopy(repository: ScopedWikiRepository, note: NewWikiNote): Promise<PersonalWikiDocument> {
    try {
      // The `await` matters: without it a rejection would pass by the `catch` and no higher folder
      // would be tried.
      return await port.addCopy(repository, note);
    } catch (failure) {
      // If "a/b" is gone, a copy meant for "a/b/c" is tried there, then in "a/b", then in "a".
      // Other failures are rethrown at once, and so is one at the repository itself, which ends
      // the recursion.
      if (note.parentPath === "" || !failureText(failure).includes("ENTRY_UNAVAILABLE")) throw failure;
      return addCopy(repository, { ...note, parentPath: parentOfWikiPath(note.parentPath) });
    }
  }

  return {
    async readRepositoryDocument(workspaceId, repositoryId, path) {
      const { repository } = await open(workspaceId, repositoryId);
      return port.readDocument(repository, localRelativePath(path));
    },

    async readRepositoryFilePreview(workspaceId, repositoryId, path) {
      const { repository } = await open(workspaceId, repositoryId);
      return port.readFilePreview(repository, localRelativePath(path), workspaceId);
    },

    async saveRepositoryDocument(workspaceId, repositoryId, path, bodyMarkdown, expectedModifiedAt) {
      const { repository } = await open(workspaceId, repositoryId);
      const saved = await port.saveDocument(
        repository,
        localRelativePath(path),
        localMarkdown(bodyMarkdown),
        requireDateTime(expectedModifiedAt),
      );
      await refreshIndex(repository, saved.path);
      return saved;
    },

    async saveRepositoryDocumentCopy(workspaceId, repositoryId, note) {
      const { repository } = await open(workspaceId, repositoryId);
      const saved = await addCopy(repository, checkedNote(note));
      // Uses the path that the port answered, since the copy may lie in a higher folder than the
      // note asked for.
      await refreshIndex(repository, saved.path);
      return saved;
    },

    async nameRepositoryDocument(workspaceId, repositoryId, path) {
      const { repository } = await open(workspaceId, repositoryId);
      const entry = localRelativePath(path);
      // A note whose path doesn't count as untitled keeps its name.
      if (!isUntitledNotePath(entry)) return { path: entry };
      // The count needs the index state beside it: zero backlinks from an index that isn't READY
      // don't prove that no note links here, so the path then stays as well.
      const { backlinkCount, index } = await port.queryIndex(repository, { kind: "entry", path: entry });
      // Links name a note, and don't follow it.
      if (backlinkCount !== 0 || index.state !== "READY") return { path: entry };
      const named = await port.renameToTitle(repository, entry);
      // The port can answer the same path, and then nothing has moved. Otherwise the index has to
      // learn of both the old path and the new one.
      if (named !== entry) await refreshIndex(repository, entry, named);
      return { path: named };
    },

    async createRepositoryEntry(workspaceId, repositoryId, { kind, name, parentPath }) {
      const { repository } = await open(workspaceId, repositoryId);
      // The kind shapes the name: "Ideas" becomes "Ideas.md" as MARKDOWN and stays "Ideas" as
      // DIRECTORY.
      const { path } = await port.createEntry(repository, {
        kind: localEntryKind(kind, ["DIRECTORY", "MARKDOWN"]),
        name: localEntryName(name, kind),
        parentPath: localParentPath(parentPath),
      });
      await refreshIndex(repository, path);
      return { path, snapshot: await requests.localSnapshot(workspaceId) };
    },

    async renameRepositoryEntry(workspaceId, repositoryId, path, kind, name) {
      const { repository } = await open(workspaceId, repositoryId);
      const entry = localRelativePath(path);
      const newName = localEntryName(name, kind);
      await port.renameEntry(repository, entry, localEntryKind(kind, KINDS), newName);
      // `renameEntry` doesn't answer a path, so the new one is put together here: "a/old.md"
      // renamed to "new" as MARKDOWN gives "a/new.md". It must use the checked name that the port
      // got, or the index would look for a file that isn't there.
      await refreshIndex(repository, entry, joinWikiPath(parentOfWikiPath(entry), newName));
      return requests.localSnapshot(workspaceId);
    },

    async deleteRepositoryEntry(workspaceId, repositoryId, path, kind) {
      const { repository } = await open(workspaceId, repositoryId);
      const entry = localRelativePath(path);
      await port.deleteEntry(repository, entry, localEntryKind(kind, KINDS));
      await refreshIndex(repository, entry);
      return requests.localSnapshot(workspaceId);
    },

    async openRepositoryEntry(workspaceId: string, repositoryId: string, path: string) {
      const { repository } = await open(workspaceId, repositoryId);
      await port.openEntry(repository, localRelativePath(path));
    },

    async revealRepositoryEntry(
      workspaceId: string,
      repositoryId: string,
      path: string,
      kind: PersonalWikiEntryKind,
    ) {
      const { repository } = await open(workspaceId, repositoryId);
      await port.revealEntry(repository, localRelativePath(path), localEntryKind(kind, KINDS));
    },

    async addReplyToRepository(workspaceId, repositoryId, input) {
      const { repository } = await open(workspaceId, repositoryId);
      const { attachments = [], images = [] } = input;
      const note = checkedNote(input);
      // A reply without files is added as a plain note. Otherwise `replyArchive` is spread after
      // `note`, because its body with the links has to replace the plain one.
      const saved =
        attachments.length + images.length === 0
          ? await port.addReply(repository, note)
          : await port.addConversationArchive(repository, {
              ...note,
              ...(await replyArchive(workspaceId, note.bodyMarkdown, attachments, images)),
            });
      await refreshIndex(repository, saved.path);
      return saved;
    },

    async addFileToRepository(workspaceId, repositoryId, { name, parentPath, ...resource }) {
      const { repository, locale } = await open(workspaceId, repositoryId);
      // What is left of the input after `name` and `parentPath` locates the file in the
      // conversation. The name in the wiki is checked separately and needn't match the source.
      const source = await sourceOf({ workspaceId, ...resource });
      const added = await port.addFile(repository, {
        ...source,
        name: localEntryName(name, "FILE"),
        parentPath: localParentPath(parentPath),
        locale,
        workspaceId,
      });
      await refreshIndex(repository, added.path);
      return added;
    },

    async favorite(workspaceId, fileId, displayName, destination) {
      requireUuid(fileId);
      const parentPath = localParentPath(destination?.parentPath ?? "");
      // Opened before the download, so that a bad destination fails early. Without a destination
      // `open` settles on a repository, and its id is used again below, so a change of the active
      // one meanwhile doesn't redirect the file.
      const chosen = await open(workspaceId, destination?.repositoryId);
      // The downloaded file lasts only as long as this callback, so the copy has to be awaited
      // inside it.
      return withWorkspaceFile(workspaceId, fileId, displayName, async (file) => {
        // Nothing goes into the folder of another account, or of a wiki that was removed meanwhile.
        const { actorId, locale, repository } = await open(workspaceId, chosen.repository.id);
        if (actorId !== chosen.actorId) throw new Error(SCOPE_DENIED);
        const { path } = await port.addFile(repository, {
          sourcePath: file.path,
          name: localEntryName(file.name, "FILE"),
          parentPath,
          locale,
          workspaceId,
        });
        await refreshIndex(repository, path);
        return { repositoryId: repository.id, path };
      });
    },
  } satisfies Partial<Requests>;
}
