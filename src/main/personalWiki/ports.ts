import type { Locale } from "@corvane/localization/locales.ts";
import type {
  ExternalMarkdownDocument,
  PersonalWikiDocument,
  PersonalWikiFilePreview,
  PersonalWikiRepository,
} from "../../shared/personalWiki/records.ts";
import type {
  PersonalWikiEntryKind,
  PersonalWikiIndexQuery,
  PersonalWikiIndexResult,
} from "../../shared/personalWiki/wikiIndex.ts";

export interface FolderSelection {
  /** The system's grant for the folder. It never leaves the host. */
  readonly bookmark: string;
  readonly path: string;
}

export interface PersonalWikiRepositoryRecord extends PersonalWikiRepository, FolderSelection {}

export interface PersonalWikiRepositoryState {
  readonly repositories: readonly PersonalWikiRepositoryRecord[];
  readonly activeRepositoryId?: string;
}

/** Which folders a member has opened in a workspace. */
export interface PersonalWikiRepositoryStore {
  load(actorId: string, workspaceId: string): Promise<PersonalWikiRepositoryState>;
  save(actorId: string, workspaceId: string, state: PersonalWikiRepositoryState): Promise<void>;
}

export interface ScopedWikiRepository extends PersonalWikiRepositoryRecord {
  /** The member and the workspace whose index it is. */
  readonly indexScope: string;
}

export interface NewWikiNote {
  readonly title: string;
  readonly bodyMarkdown: string;
  readonly parentPath: string;
}

export interface WikiSource {
  /** Absolute; the caller has checked that it may be read. */
  readonly sourcePath: string;
  /** The same of a picture that a Markdown file shows, by the link there. Fails if it may not be read. */
  readonly pictureAt?: (href: string) => Promise<string>;
}

export interface WikiAsset extends WikiSource {
  readonly name: string;
}

export interface NewWikiArchive extends NewWikiNote {
  readonly assetDirectory: string;
  readonly assets: readonly WikiAsset[];
}

export interface NewWikiFile extends WikiSource {
  readonly name: string;
  readonly parentPath: string;
  readonly locale: Locale;
  readonly workspaceId: string;
}

/**
 * The only way into the folders that the user has opened. Each call checks the folder anew and that the path
 * stays in it; nothing that exists is ever overwritten but by `saveDocument`.
 */
export interface PersonalWikiRepositoryPort {
  /** Nothing when the user cancels. */
  pickExisting(locale: Locale): Promise<FolderSelection | undefined>;
  pickAndCreate(name: string, locale: Locale): Promise<FolderSelection | undefined>;
  /** The folder's real path. */
  searchRoot(repository: ScopedWikiRepository): Promise<string>;
  /** Rejects where nothing can be added. */
  requireFolder(repository: ScopedWikiRepository, parentPath: string): Promise<void>;
  readDocument(repository: ScopedWikiRepository, path: string): Promise<PersonalWikiDocument>;
  readFilePreview(
    repository: ScopedWikiRepository,
    path: string,
    workspaceId: string,
  ): Promise<PersonalWikiFilePreview>;
  saveDocument(
    repository: ScopedWikiRepository,
    path: string,
    bodyMarkdown: string,
    expectedModifiedAt: string,
  ): Promise<PersonalWikiDocument>;
  openEntry(repository: ScopedWikiRepository, path: string): Promise<void>;
  revealEntry(repository: ScopedWikiRepository, path: string, kind: PersonalWikiEntryKind): Promise<void>;
  renameEntry(
    repository: ScopedWikiRepository,
    path: string,
    kind: PersonalWikiEntryKind,
    name: string,
  ): Promise<void>;
  /** Calls a note what its title says, and resolves to its path. */
  renameToTitle(repository: ScopedWikiRepository, path: string): Promise<string>;
  /** Moves it to the system's trash. */
  deleteEntry(repository: ScopedWikiRepository, path: string, kind: PersonalWikiEntryKind): Promise<void>;
  createEntry(
    repository: ScopedWikiRepository,
    entry: { readonly kind: "DIRECTORY" | "MARKDOWN"; readonly name: string; readonly parentPath: string },
  ): Promise<{ readonly path: string }>;
  addReply(repository: ScopedWikiRepository, note: NewWikiNote): Promise<PersonalWikiDocument>;
  /** Only the file gets the title; the text stays as it is. */
  addCopy(repository: ScopedWikiRepository, note: NewWikiNote): Promise<PersonalWikiDocument>;
  /** Copies the assets beside the note. */
  addConversationArchive(
    repository: ScopedWikiRepository,
    archive: NewWikiArchive,
  ): Promise<PersonalWikiDocument>;
  /** Office files become notes with the original beside them. */
  addFile(repository: ScopedWikiRepository, file: NewWikiFile): Promise<{ readonly path: string }>;
  queryIndex(
    repository: ScopedWikiRepository,
    query: PersonalWikiIndexQuery,
  ): Promise<PersonalWikiIndexResult>;
  releaseIndex(repository: ScopedWikiRepository): void;
}

/** Markdown files outside every wiki. Windows know them by an id that lasts until the application quits. */
export interface ExternalMarkdownDocuments {
  /** The files beside it and below become reachable through its links. */
  authorize(file: string): Promise<string>;
  /** The document that a link leads to, as long as it lies where the linking one may lead. */
  authorizeLink(sourceId: string, href: string): Promise<string>;
  read(sourceId: string): Promise<ExternalMarkdownDocument>;
  save(sourceId: string, bodyMarkdown: string, expectedModifiedAt: string): Promise<ExternalMarkdownDocument>;
  /** Writes a text as a new file beside the document. */
  saveCopy(sourceId: string, title: string, bodyMarkdown: string): Promise<string>;
  /** Opens or focuses the window that shows it. */
  show(sourceId: string): Promise<void>;
  /** Whether the window would lose text if it closed now. */
  reportUnsavedText(hasUnsavedText: boolean): Promise<void>;
}
