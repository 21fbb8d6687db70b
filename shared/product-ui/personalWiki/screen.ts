import type { Locale } from "@corvane/localization";
import type { GivenSearch } from "../components/forms/useSearchWords.ts";
import type { AttachmentPreviewResult } from "../workAttachments/types.ts";
import type { PersonalWikiEntry, PersonalWikiLocalSnapshot, QueryWiki, WikiDocument } from "./types.ts";

type OnEntry<Result = void> = (repositoryId: string, entry: PersonalWikiEntry) => Result;

/** What is unsaved in a document's own window, which asks before it closes. */
export interface UnsavedDocument {
  readonly isUnsaved: boolean;
  /** Resolves to whether everything is in the file. */
  readonly save: () => Promise<boolean>;
  readonly discard: () => void;
}

export interface PersonalWikiPageProps {
  readonly snapshot: PersonalWikiLocalSnapshot;
  /** The one outside the wiki first. */
  readonly document?: WikiDocument | undefined;
  readonly loadingDocument: boolean;
  readonly selectedPath?: string | undefined;
  readonly expandedPaths: readonly string[];
  readonly givenSearch?: GivenSearch | undefined;
  readonly locale: Locale;
  /** Names the account and the workspace, with which unsaved notes go. */
  readonly draftScope: string;
  readonly presentation: "workspace" | "document-window";
  /** Absent for a repository without an index, which the snapshot then holds whole. */
  readonly onQueryRepository?: QueryWiki | undefined;
  /** Resolves once the note is selected, with false if another one was chosen meanwhile. */
  readonly onSelectEntry: (repositoryId: string, entry: PersonalWikiEntry) => Promise<boolean>;
  readonly onOpenFile: OnEntry<Promise<void>>;
  readonly onOpenFileExternally: OnEntry<Promise<void>>;
  readonly onRevealEntry: OnEntry<Promise<void>>;
  readonly onCreateEntry: (
    repositoryId: string,
    input: { readonly kind: "DIRECTORY" | "MARKDOWN"; readonly name: string; readonly parentPath: string },
  ) => Promise<string>;
  readonly onDeleteEntry: OnEntry<Promise<void>>;
  readonly onRenameEntry: (repositoryId: string, entry: PersonalWikiEntry, name: string) => Promise<void>;
  readonly onSaveDocument: (document: WikiDocument, bodyMarkdown: string) => Promise<WikiDocument>;
  /** Names a new note after its title, and resolves to its path. */
  readonly onNameDocument: (document: WikiDocument) => Promise<string>;
  /** The open document is selected under its new path. */
  readonly onDocumentMoved: (from: string, to: string) => void;
  /** The document as its file is now. */
  readonly onReadDocument: (document: WikiDocument) => Promise<WikiDocument>;
  /** Saves a text as a new note beside the document, and resolves to it if this page can show it. */
  readonly onSaveCopy: (document: WikiDocument, bodyMarkdown: string) => Promise<WikiDocument | void>;
  readonly onOpenDocumentLink: (document: WikiDocument, href: string) => Promise<void>;
  readonly onAddDocumentToWiki?: ((document: WikiDocument, bodyMarkdown: string) => void) | undefined;
  readonly onCreateRepository: (name: string) => Promise<void>;
  readonly onOpenRepository: () => Promise<boolean>;
  readonly onSelectRepository: (repositoryId: string) => Promise<void>;
  readonly onRemoveRepository: (repositoryId: string) => Promise<void>;
  readonly onRefresh: () => Promise<void>;
  readonly onLoadFilePreview: (
    repositoryId: string,
    entry: PersonalWikiEntry,
    signal: AbortSignal,
  ) => Promise<AttachmentPreviewResult>;
  readonly onExpandedPathsChange: (paths: readonly string[]) => void;
  /** Shows what was copied from the knowledge centre, which is in no folder. */
  readonly onOpenCopies: () => void;
  readonly onUnsavedChange?: ((document: UnsavedDocument) => void) | undefined;
}
