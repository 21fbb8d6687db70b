/*
 * Lets the agent list, read and add to the user's personal wiki, each time by a request to the
 * host. Listing and reading keep, for each session, where an earlier part came from, and send it
 * along when a later part is asked for. The tools that save share one path: the host says whether
 * it can be done, the user consents, and then the host does it. Files that a new note or an import
 * names are looked at before that path begins, so that their state goes along with the request.
 */
import {
  CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD,
  CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD,
  CORVANE_LIST_PERSONAL_WIKI_DIRECTORIES_METHOD,
  CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
  CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD,
  CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
  workbenchWikiDirectoriesSchema,
  workbenchWikiDocumentChunkSchema,
  workbenchWikiListResultSchema,
  workbenchWikiWrittenSchema,
} from "@corvane/client-sdk/personalWiki/agentTools.ts";
import { notePieces } from "@corvane/client-sdk/personalWiki/namedFiles.ts";
import { keepOwnHeading } from "@corvane/client-sdk/personalWiki/noteHeading.ts";
import { normalizeLocalFileReference, shownPictures } from "@corvane/client-sdk/text/linkTargets.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Session } from "../../sessions/session.ts";
import { callHost, checkHost, HostFailure } from "../callHost.ts";
import { showFiles, showFilesHere } from "../files/namedFile.ts";
import { visibleName } from "../files/visibleName.ts";
import { count, optional, text } from "../input.ts";
import { defineTool, ToolFailure, type ToolContext } from "../tool.ts";

/**
 * Both listings send it with each request, so that a page number means the same from one call to
 * the next.
 */
const PAGE_SIZE = 100;
const FOLDER = "The wiki's folder for it; without it the wiki itself.";

/**
 * What the first parts of a list or a note came from, by its method and path. Going on names it, so that the
 * host refuses when the user has opened another wiki or the note was changed.
 */
const sources = new WeakMap<Session, Map<string, ValueRecord>>();

/**
 * `known` is what stood there when this was called; `remember` replaces it for the next call. The
 * keys begin with `list:` or `read:`, so a folder and a note of the same path don't mix. The map
 * hangs weakly on the session and goes when the session does.
 */
function sourceOf({ turn: { session } }: ToolContext, key: string) {
  const known = sources.get(session) ?? new Map<string, ValueRecord>();
  sources.set(session, known);
  return { known: known.get(key), remember: (source: ValueRecord) => void known.set(key, source) };
}

/**
 * Undefined counts as complete: just an explicit false gives the remark. It is a list so that
 * spreading it adds nothing otherwise.
 */
const incomplete = (isComplete: boolean | undefined) =>
  isComplete === false ? ["(Some entries could not be read, so something may be missing.)"] : [];

/** Else there would seem to be no notes on a subject that only their texts or a subfolder have. */
const ONLY_NAMES =
  "(Only names in this very folder were searched, not its subfolders and not what the notes say. To look there, list the folders and read the notes.)";

export const wikiList = defineTool({
  name: "wiki_list",
  kind: "read",
  isReadOnly: true,
  description:
    "Lists a folder of the user's wiki: their notes and other files, folders with a slash at the end. Fails while they have no wiki open.",
  fields: {
    folder: optional(text("Its path in the wiki; without it the wiki itself.")),
    search: optional(text("Only names that fit.")),
    page: optional(count("From 1.")),
  },
  title: (_, translate) => translate("wikiList"),
  async run({ folder: path = "", page = 1, ...input }, context) {
    // The search isn't part of the key, so page 2 of a search can go on from a plain listing of
    // the same folder. That works because the repository is all that is kept.
    const source = sourceOf(context, `list:${path}`);
    // Page 1 starts afresh with whichever wiki is open now, even if another one is remembered. A
    // later page without an earlier call has nothing to name, and spreading undefined adds
    // nothing.
    const params = { ...input, path, page, pageSize: PAGE_SIZE, ...(page > 1 && source.known) };
    const found = await callHost(
      context,
      CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
      params,
      workbenchWikiListResultSchema,
    );
    // Reached just when the host has answered, so a refused page leaves the earlier source in
    // place.
    source.remember({ repositoryId: found.repositoryId });
    const names = found.entries.map((entry) =>
      visibleName(entry.kind === "DIRECTORY" ? `${entry.path}/` : entry.path),
    );
    // The total counts all entries, not those left: 101 entries at 100 a page give “101 in all: go
    // on with page 2”.
    const rest =
      found.nextPage === undefined ? [] : [`(${found.total} in all: go on with page ${found.nextPage}.)`];
    // The remark on unreadable entries also keeps this from being empty, so a folder of which
    // nothing could be read isn't reported as having nothing in it.
    const listed = [...names, ...rest, ...incomplete(found.complete)].join("\n") || "(Nothing is there.)";
    return { text: input.search ? `${listed}\n${ONLY_NAMES}` : listed };
  },
});

export const wikiRead = defineTool({
  name: "wiki_read",
  kind: "read",
  isReadOnly: true,
  description: "Reads a note of the user's wiki. Long ones come in parts.",
  fields: {
    path: text("The note's path in the wiki."),
    offset: optional(count("Where to go on, as the part before says.")),
  },
  title: ({ path: name }, translate) => translate("wikiRead", { name }),
  async run({ path, offset }, context) {
    const source = sourceOf(context, `read:${path}`);
    // The version goes along too, unlike with lists: an offset into a note that has changed since
    // would point at other text. Reading without an offset begins anew and accepts the note as it
    // is now.
    const params = { path, ...(offset !== undefined && { offset, ...source.known }) };
    const part = await callHost(
      context,
      CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD,
      params,
      workbenchWikiDocumentChunkSchema,
    );
    source.remember({ repositoryId: part.repositoryId, version: part.version });
    const rest = part.complete ? "" : `\n(More follows: read on from offset ${part.nextOffset}.)`;
    // A note without text still gets a sentence, so that the model doesn't take an empty result
    // for a failure.
    return { text: (part.content || "(The note is empty.)") + rest };
  },
});

export const wikiFolders = defineTool({
  name: "wiki_folders",
  kind: "read",
  isReadOnly: true,
  description: "Finds folders anywhere in the user's wiki, to save something there.",
  fields: {
    search: optional(text("Part of the name.")),
    page: optional(count("From 1.")),
  },
  title: (_, translate) => translate("wikiList"),
  async run(input, context) {
    const found = await callHost(
      context,
      CORVANE_LIST_PERSONAL_WIKI_DIRECTORIES_METHOD,
      { ...input, pageSize: PAGE_SIZE },
      workbenchWikiDirectoriesSchema,
    );
    // The empty path stands for the wiki itself, which is no folder to choose, so it is dropped.
    const folders = found.directories.filter(Boolean).map(visibleName);
    // The count includes the wiki itself: 251 directories are 250 folders. As a page holds at most
    // 100 of them, this number shows that there are more to ask for.
    const all = found.totalDirectoryCount - 1;
    const remark = `(${all} folders in all, below the wiki “${visibleName(found.repositoryName)}” itself.)`;
    return { text: [...folders, remark, ...incomplete(found.complete)].join("\n") };
  },
});

const NO_FOLDER = "DESKTOP_PERSONAL_WIKI_ENTRY_UNAVAILABLE";
/**
 * Fits the end of the code, as in DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND. The code for a
 * missing folder has ENTRY in that place and doesn't fit.
 */
const NO_WIKI = /_REPOSITORY_(?:NOT_FOUND|LOCATION_DENIED|UNAVAILABLE)$/;

/** Nobody is asked to allow what can't be done. */
async function requireWiki(context: ToolContext, method: string, parentPath: string): Promise<void> {
  try {
    // The host learns just the method and the folder at this point, not the title or the text,
    // since the user hasn't agreed to anything yet.
    await checkHost(context, method, { parentPath });
  } catch (failure) {
    // A failure that isn't the host's gets an empty code, which fits neither case below, and so is
    // thrown on unchanged.
    const { hostCode = "" } = failure instanceof HostFailure ? failure : {};
    if (hostCode === NO_FOLDER)
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        `The wiki has no folder ${parentPath}. Without one, it is saved in the wiki itself.`,
      );
    if (!NO_WIKI.test(hostCode)) throw failure;
    throw new ToolFailure(
      "TOOL_WIKI_NOT_CHOSEN",
      "The user has no wiki open, so nothing can be saved there. Tell them to create or choose one on the page “Personal wiki”, and to ask again then.",
    );
  }
}

/** Nothing gets into the user's notes without their consent. */
async function save(
  context: ToolContext,
  method: string,
  params: ValueRecord & { readonly parentPath: string },
) {
  // Must stay before the question: otherwise the user could consent to a save that then fails for
  // want of a wiki or folder.
  await requireWiki(context, method, params.parentPath);
  await context.permits.require("action");
  const { path, repositoryName } = await callHost(context, method, params, workbenchWikiWrittenSchema);
  // The path is the one that the host reports, as it need not follow from the title or name that
  // was given.
  return { text: `Saved in the wiki “${visibleName(repositoryName)}” as ${visibleName(path)}.`, shown: path };
}

export const wikiWrite = defineTool({
  name: "wiki_write",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Saves a new note in the user's wiki, when they want to keep something there. It changes no existing note. Files of the working folder whose paths stand in `code spans`, as in `./report.pdf`, are saved along and linked, and so are its pictures, as in ![Sales](img/sales.png).",
  fields: {
    title: text("At most 180 characters; the file's name is made of it."),
    markdown: text("The whole text."),
    folder: optional(text(FOLDER)),
  },
  title: ({ title }, translate) => translate("wikiWrite", { title }),
  async run({ title, markdown, folder = "" }, context) {
    const pictures = [...shownPictures(markdown)].map((href) => normalizeLocalFileReference(href));
    const paths = [...notePieces(markdown)].map(({ path }) => path);
    // A reference that can't be made a local path gives nothing here and drops out. The set keeps
    // a file once, even if the text names it both in a code span and as a picture.
    const named = [...new Set([...paths, ...pictures].flatMap((path) => path ?? []))];
    // A path that leads nowhere, or out of the folder, stays text.
    const { digests } = await showFilesHere(context, named);
    // The digests were taken before the user is asked; a note that names no files sends an empty
    // object. A heading of the text that differs from the title stays below it: “Plan” with “#
    // Plan for 3 May” becomes “# Plan”, then “# Plan for 3 May”.
    return save(context, CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD, {
      title,
      bodyMarkdown: keepOwnHeading(title, markdown),
      parentPath: folder,
      shown: digests,
    });
  },
});

export const wikiImport = defineTool({
  name: "wiki_import",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Copies a file of the working folder into the user's wiki. Word, Excel and PowerPoint files become notes, with the original beside them. The pictures of a Markdown file stay behind: save one that has some with wiki_write.",
  fields: {
    path: text("The file, from the working folder."),
    name: optional(text("Another name for it.")),
    folder: optional(text(FOLDER)),
  },
  title: ({ path: name }, translate) => translate("wikiImport", { name }),
  async run({ path, name, folder = "" }, context) {
    // One path goes in, so the first result is the file's. A failure here ends the import before
    // anybody is asked.
    const [shown] = await showFiles(context, [path]);
    return save(context, CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD, {
      sourcePath: path,
      parentPath: folder,
      shown,
      ...(name !== undefined && { fileName: name }),
    });
  },
});

export const wikiArchive = defineTool({
  name: "wiki_archive",
  kind: "other",
  isReadOnly: false,
  description:
    "Saves this whole conversation with its attachments as a note in the user's wiki, when they ask for it.",
  fields: {
    title: text("At most 180 characters."),
    folder: optional(text(FOLDER)),
  },
  title: ({ title }, translate) => translate("wikiArchive", { title }),
  // The conversation itself isn't among the parameters: the host gets a title and a folder.
  run: ({ title, folder = "" }, context) =>
    save(context, CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD, { title, parentPath: folder }),
});
