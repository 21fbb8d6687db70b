/*
 * Carries out what the application asks of a wiki repository: picking or creating its folder,
 * reading, previewing, saving, renaming and deleting entries, and adding notes and files.
 * Operations on files go through inRepository, which obtains access to the directory, checks the
 * root and passes the checked root on. Relative wiki paths are then resolved by existingEntry or
 * folderIn, and results carry relative paths again. Renames share one queue, while index queries
 * go straight to the indexes. Errors are mostly codes in the message, with the system's error as
 * their cause.
 */
import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { markdownToPlainText } from "@corvane/client-sdk/text/markdownText.ts";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import type { DesktopShell } from "../../../../platform/desktop-shell/index.ts";
import type {
  FolderSelection,
  NewWikiNote,
  PersonalWikiRepositoryPort,
  ScopedWikiRepository,
} from "../../../main/personalWiki/ports.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import {
  isMarkdownPath,
  isUntitled,
  joinWikiPath,
  parentOfWikiPath,
  stemOfWikiName,
} from "@corvane/client-sdk/personalWiki/paths.ts";
import type { PersonalWikiDocument, PersonalWikiFilePreview } from "../../../shared/personalWiki/records.ts";
import { personalWikiMediaType } from "../../../shared/personalWiki/mediaTypes.ts";
import { hasCode } from "../../files/durable.ts";
import { openOrReveal } from "../../files/programs.ts";
import type { OfficeDocumentPreviewer, RemoteOfficePreviewPort } from "../../workbench/files/resourcePort.ts";
import { withWorkbenchDirectoryAccess } from "../../workbench/files/directoryAccess.ts";
import type { PersonalWikiIndexes } from "../index/indexes.ts";
import { DOCUMENT_INVALID, FILE_TOO_LARGE, readMarkdownFile, saveMarkdownFile } from "../markdownFiles.ts";
import { ENTRY_EXISTS, ENTRY_INVALID, existingEntry, renameWikiEntry, requireInside } from "./entries.ts";
import { usableDirectory, type LocationRules } from "./locations.ts";
import { createNamedNote, numberedNames } from "./newFiles.ts";
import {
  checkArchive,
  noteFileStem,
  writeArchive,
  writeFileCopy,
  writeNote,
  writeNoteCopy,
  type OfficeConverter,
} from "./notes.ts";

/**
 * 256 MiB; a file of exactly this size is still read.
 */
const MAX_PREVIEW_BYTES = 256 * 1024 * 1024;

export interface RepositoryPortOptions {
  readonly shell: Pick<DesktopShell, "application" | "dialogs" | "opener">;
  readonly rules: LocationRules;
  readonly convertOffice: OfficeConverter;
  readonly previewDocument: OfficeDocumentPreviewer;
  /**
   * Without it, office files still go to previewDocument, which then gets undefined in its place.
   */
  readonly remoteOfficePreview?: RemoteOfficePreviewPort | undefined;
  readonly indexes: Pick<PersonalWikiIndexes, "query" | "release">;
}

/**
 * Compares the size already known from the entry's status, so an oversized file is refused before
 * it is loaded into memory.
 */
async function readPreviewBytes(file: string, { size }: Stats): Promise<Uint8Array<ArrayBuffer>> {
  if (size > MAX_PREVIEW_BYTES) throw new Error(FILE_TOO_LARGE);
  return new Uint8Array(await readFile(file));
}

/**
 * HTML is matched by its full type, because "text" alone yields no kind. "image/png" gives
 * "IMAGE"; "application/pdf" gives undefined and goes on to the previewer.
 */
function mediaKind(mediaType: string) {
  if (mediaType === "text/html") return "HTML_SANDBOX";
  const kind = mediaType.split("/", 1)[0]?.toUpperCase();
  return kind === "IMAGE" || kind === "VIDEO" || kind === "AUDIO" ? kind : undefined;
}

/** What the previewer knows besides office files. */
const isReadable = (mediaType: string) => mediaType === "application/pdf" || mediaType.startsWith("text/");
/**
 * Looks for parts of the type: "application/vnd.ms-excel" matches through "ms-". "text/rtf" is
 * both readable and an office document, and previewFile treats it as the latter.
 */
const isOfficeDocument = (mediaType: string) => /msword|ms-|officedocument|opendocument|rtf/.test(mediaType);

export function createRepositoryPort(options: RepositoryPortOptions): PersonalWikiRepositoryPort {
  const { shell, rules, indexes } = options;
  // One queue for both ways of renaming and for all repositories of this port. Other operations
  // don't wait for it.
  const renaming = createSerialQueue();

  // The root is checked anew for each operation, since the folder may have changed or vanished
  // since it was opened. Operations must use the root that they are given and not the stored path,
  // and must return a promise that lasts until their work is done, because they run within the
  // directory access.
  const inRepository = <Result>(
    { bookmark, path: root }: ScopedWikiRepository,
    operation: (root: string) => Promise<Result>,
  ): Promise<Result> =>
    withWorkbenchDirectoryAccess(bookmark, async () => operation(await usableDirectory(root, rules)));

  async function pickFolder(
    locale: Locale,
    title: "personalWiki.openRepositoryTitle" | "personalWiki.createRepositoryLocationTitle",
    buttonLabel: "personalWiki.openRepository" | "personalWiki.chooseLocation",
  ): Promise<FolderSelection | undefined> {
    const t = createTranslator(locale);
    const [picked] = await shell.dialogs.open({
      select: "directory",
      title: t(title),
      buttonLabel: t(buttonLabel),
      locale,
    });
    // Closing the dialog without a choice gives undefined, which both callers pass on. Each
    // selection gets a bookmark of its own.
    return picked === undefined ? undefined : { path: picked, bookmark: `selection:${randomUUID()}` };
  }

  // The empty path means the repository itself. Any other folder must exist already; none is
  // created here.
  const folderIn = async (root: string, parentPath: string): Promise<string> =>
    parentPath === "" ? root : (await existingEntry(root, parentPath, "DIRECTORY")).path;

  async function readDocument(
    repositoryId: string,
    root: string,
    relative: string,
  ): Promise<PersonalWikiDocument> {
    const { path: file } = await existingEntry(root, relative, "MARKDOWN");
    // Tests the path that was asked for, in addition to the kind that existingEntry was told to
    // require.
    if (!isMarkdownPath(relative)) throw new Error(DOCUMENT_INVALID);
    // The path comes after the spread, so that the result holds the relative path whatever the
    // file reader returns.
    return { ...(await readMarkdownFile(file)), path: relative, repositoryId };
  }

  // Generic, so that a writer gets the whole note with its own fields, such as an archive's
  // assets, and not just what all notes share.
  const addNote = <Note extends NewWikiNote>(
    repository: ScopedWikiRepository,
    note: Note,
    write: (folder: string, note: Note) => Promise<string>,
  ) =>
    inRepository(repository, async (root) => {
      // The writer may have chosen a numbered name. Reading the document back under that name
      // gives the caller what is really on disk.
      const name = await write(await folderIn(root, note.parentPath), note);
      return readDocument(repository.id, root, joinWikiPath(note.parentPath, name));
    });

  async function previewFile(
    root: string,
    relative: string,
    workspaceId: string,
  ): Promise<PersonalWikiFilePreview> {
    // The status found here also serves the size check, which saves a second look at the file.
    const { path: file, status } = await existingEntry(root, relative, "FILE");
    const name = path.basename(relative);
    const mediaType = personalWikiMediaType(name);
    const described = { mediaType, name, path: relative };
    const kind = mediaKind(mediaType);
    if (kind) {
      const bytes = await readPreviewBytes(file, status);
      // HTML is handed over as decoded text, the other kinds as bytes. A page that can't be
      // decoded becomes an empty one and not an error.
      return kind === "HTML_SANDBOX"
        ? { ...described, kind, content: decodePage(bytes) ?? "" }
        : { ...described, kind, bytes };
    }
    // Only an office file needs the platform's viewer; everything else stays here.
    const isOffice = isOfficeDocument(mediaType);
    // Comes before the read, so an unsupported file costs no memory.
    if (!isOffice && !isReadable(mediaType)) throw new Error("DESKTOP_PERSONAL_WIKI_PREVIEW_UNSUPPORTED");
    const bytes = await readPreviewBytes(file, status);
    const preview = await options.previewDocument(
      workspaceId,
      { bytes, mediaType, name },
      isOffice ? options.remoteOfficePreview : undefined,
      { includeAnnotationSource: false },
    );
    // The previewer may return another media type or name than it was given, so both are taken
    // from its answer. Optional fields are left out entirely when empty, and the content goes
    // under "content" or "bytes" depending on whether it is text.
    return {
      kind: preview.kind,
      mediaType: preview.mediaType,
      name: preview.name,
      path: relative,
      ...(preview.contentOnly && { contentOnly: true }),
      ...(preview.comments && { comments: preview.comments }),
      ...(typeof preview.content === "string" ? { content: preview.content } : { bytes: preview.content }),
    };
  }

  return {
    async pickExisting(locale) {
      const picked = await pickFolder(
        locale,
        "personalWiki.openRepositoryTitle",
        "personalWiki.openRepository",
      );
      // The returned path is the one that usableDirectory answers with, which replaces the picked
      // path.
      return picked && { ...picked, path: await usableDirectory(picked.path, rules) };
    },

    async pickAndCreate(name, locale) {
      const picked = await pickFolder(
        locale,
        "personalWiki.createRepositoryLocationTitle",
        "personalWiki.chooseLocation",
      );
      if (!picked) return undefined;
      return withWorkbenchDirectoryAccess(picked.bookmark, async () => {
        // Checks the chosen location together with the new name, before anything is created in it.
        const folder = path.join(await usableDirectory(picked.path, rules, name), name);
        // Not recursive, so an existing folder fails with EEXIST and isn't silently taken over as
        // a new repository. Errors without a code here are thrown on unchanged.
        await mkdir(folder, { mode: 0o700 }).catch((cause: unknown) => {
          const code = hasCode(cause, "EEXIST")
            ? "DESKTOP_PERSONAL_WIKI_REPOSITORY_EXISTS"
            : hasCode(cause, "ENAMETOOLONG") && "DESKTOP_PERSONAL_WIKI_REPOSITORY_NAME_INVALID";
          throw code ? new Error(code, { cause }) : cause;
        });
        // The bookmark belongs to the location that the user chose, while the path is that of the
        // new folder in it. The new folder has to pass the check on its own as well.
        return { bookmark: picked.bookmark, path: await usableDirectory(folder, rules) };
      });
    },

    searchRoot: (repository) => inRepository(repository, async (root) => root),

    // Yields nothing: success means that the folder exists, and a missing one rejects.
    requireFolder: (repository, parentPath) =>
      inRepository(repository, async (root) => {
        await folderIn(root, parentPath);
      }),

    readDocument: (repository, relative) =>
      inRepository(repository, (root) => readDocument(repository.id, root, relative)),

    readFilePreview: (repository, relative, workspaceId) =>
      inRepository(repository, (root) => previewFile(root, relative, workspaceId)),

    // Changes existing notes only; a new one comes from createEntry or the methods that add. The
    // expected time goes on to saveMarkdownFile together with the text.
    saveDocument: (repository, relative, bodyMarkdown, expectedModifiedAt) =>
      inRepository(repository, async (root) => {
        const { path: file } = await existingEntry(root, relative, "MARKDOWN");
        if (!isMarkdownPath(relative)) throw new Error(DOCUMENT_INVALID);
        const saved = await saveMarkdownFile(file, bodyMarkdown, expectedModifiedAt);
        return { ...saved, path: relative, repositoryId: repository.id };
      }),

    openEntry: (repository, relative) =>
      inRepository(repository, async (root) => {
        const { path: file } = await existingEntry(root, relative, "FILE");
        // Only a failure to open gets this code. A missing entry fails in the line before and
        // keeps its own.
        await openOrReveal(shell, file).catch((cause: unknown) => {
          throw new Error("DESKTOP_PERSONAL_WIKI_ENTRY_OPEN_FAILED", { cause });
        });
      }),

    revealEntry: (repository, relative, kind) =>
      inRepository(repository, async (root) =>
        shell.opener.revealPath((await existingEntry(root, relative, kind)).path),
      ),

    // One after the other, or two windows could both find the new name free.
    renameEntry: (repository, relative, kind, name) =>
      renaming(() =>
        inRepository(repository, async (root) =>
          renameWikiEntry(root, (await existingEntry(root, relative, kind)).path, name),
        ),
      ),

    // Uses the same queue as renameEntry, because it too looks for a free name. It returns the
    // path that is valid afterwards, which is the old one if the title gives no usable name.
    renameToTitle: (repository, relative) =>
      renaming(() =>
        inRepository(repository, async (root) => {
          const { title: heading } = await readDocument(repository.id, root, relative);
          // The heading is put through as Markdown once more, so that the file is named after its
          // plain text.
          const title = markdownToPlainText(`# ${heading}`, "file").text;
          // A title of marks alone names nothing.
          if (isUntitled(title) || !/[\p{L}\p{N}]/u.test(title)) return relative;
          const { path: file } = await existingEntry(root, relative, "MARKDOWN");
          // Tries "Plan.md", "Plan 2.md" and so on up to "Plan 10000.md". The attempt to rename is
          // itself the test whether a name is free.
          for (const name of numberedNames(`${noteFileStem(title)}.md`, 2)) {
            try {
              await renameWikiEntry(root, file, name);
              return joinWikiPath(parentOfWikiPath(relative), name);
            } catch (failure) {
              // Only a taken name leads to the next one. Any other failure would recur with each
              // number, so it ends the loop.
              if (!failureText(failure).includes(ENTRY_EXISTS)) throw failure;
            }
          }
          throw new Error(ENTRY_EXISTS);
        }),
      ),

    // Goes to the system's trash through the shell and isn't erased here.
    deleteEntry: (repository, relative, kind) =>
      inRepository(repository, async (root) =>
        shell.opener.trashPath((await existingEntry(root, relative, kind)).path),
      ),

    createEntry: (repository, { kind, name, parentPath }) =>
      inRepository(repository, async (root) => {
        const folder = await folderIn(root, parentPath);
        // Done for both kinds before anything is created, so a name that leads out of the root is
        // refused for notes too. Only folders use the resulting path.
        const target = requireInside(root, path.join(folder, name));
        if (kind === "MARKDOWN") {
          const textOf = (chosen: string) => `# ${stemOfWikiName(chosen)}\n\n`;
          // A note whose name is taken gets a number and a heading to match: after "Plan.md" comes
          // "Plan 1.md" with "# Plan 1".
          const created = await createNamedNote(folder, isMarkdownPath(name) ? name : `${name}.md`, textOf);
          return { path: joinWikiPath(parentPath, created) };
        }
        // Folders aren't numbered; a taken name is reported to the caller.
        await mkdir(target, { mode: 0o700 }).catch((cause: unknown) => {
          const code = hasCode(cause, "EEXIST")
            ? ENTRY_EXISTS
            : hasCode(cause, "ENAMETOOLONG") && ENTRY_INVALID;
          throw code ? new Error(code, { cause }) : cause;
        });
        return { path: joinWikiPath(parentPath, name) };
      }),

    // writeNote puts the title on top as the heading, whereas writeNoteCopy below stores the body
    // exactly as it came.
    addReply: (repository, note) => addNote(repository, note, writeNote),
    addCopy: (repository, note) => addNote(repository, note, writeNoteCopy),

    async addConversationArchive(repository, archive) {
      // Checked before the repository is touched. As the method is async, a bad archive rejects
      // the promise and doesn't throw at the caller.
      checkArchive(archive);
      return addNote(repository, archive, writeArchive);
    },

    addFile: (repository, file) =>
      inRepository(repository, async (root) => {
        const folder = await folderIn(root, file.parentPath);
        const name = await writeFileCopy(folder, file, options.convertOffice);
        // Returns a path and not a document, since the file needn't be Markdown. For an office
        // file it is the path of the note and not of the original.
        return { path: joinWikiPath(file.parentPath, name) };
      }),

    queryIndex: (repository, query) => indexes.query(repository, query),
    releaseIndex: (repository) => indexes.release(repository),
  };
}
