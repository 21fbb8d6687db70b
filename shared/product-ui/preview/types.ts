import type { ArtifactEditRequest } from "@corvane/client-sdk/messages/embeddedPayloads.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import type { ReactNode } from "react";
import type { WikiDestination, WikiSave } from "../personalWiki/dialogs/SaveToWikiDialog.tsx";
import type { MarkTarget } from "./annotations/marks.ts";

export interface AttachmentMetadata {
  readonly id: string;
  readonly name: string;
}

/** A file of a conversation. */
export interface FileTarget {
  readonly path: string;
  readonly attachment?: AttachmentMetadata | undefined;
}

/** What the preview pane shows: a file, or a web page in the guest view. */
export type PreviewTarget = FileTarget | { readonly url: string };

export interface ReadyResourcePreview {
  readonly status: "ready";
  readonly kind:
    | "WEB_APP"
    | "IMAGE"
    | "PDF"
    | "VIDEO"
    | "AUDIO"
    | "TEXT"
    | "DOWNLOAD"
    | "SPREADSHEET"
    | "OFFICE"
    | "HTML_SANDBOX"
    | "DOCUMENT";
  /** Text for text-like kinds, a URL for "WEB_APP", otherwise the bytes. */
  readonly content: string | Blob;
  readonly contentOnly?: true;
  readonly comments?: readonly string[];
  readonly annotationSource?: Blob | (() => Promise<Blob>);
  readonly textPreview?: string;
  readonly frameUrl?: string;
}

/** Null when there is no readable file; "pending" while the platform still converts it. */
export type ResourcePreview =
  | ReadyResourcePreview
  | { readonly status: "pending" | "failed" | "unsupported" }
  | null;

/** Saves copies of what a conversation holds in the user's wiki. */
export interface ConversationWikiSave extends Omit<WikiSave, "save"> {
  readonly saveAttachment: (
    directory: WorkbenchDirectory,
    file: FileTarget,
    name: string,
    destination: WikiDestination,
  ) => Promise<{ readonly path: string }>;
  readonly saveReply: (
    directory: WorkbenchDirectory | undefined,
    reply: {
      readonly title: string;
      readonly bodyMarkdown: string;
      readonly attachments: readonly WorkbenchMessageAttachment[];
    },
    destination: WikiDestination,
  ) => Promise<{ readonly path: string }>;
}

type FileAction = (directory: WorkbenchDirectory, path: string) => Promise<unknown>;

/** The file operations among the workbench's actions. A missing one hides its control. */
export interface ResourceActions {
  readonly previewResource?:
    | ((
        directory: WorkbenchDirectory,
        path: string,
        metadata?: AttachmentMetadata,
        signal?: AbortSignal,
      ) => Promise<ResourcePreview>)
    | undefined;
  /** Resolves to another text after each change of the file. */
  readonly resourceVersion?: ((directory: WorkbenchDirectory, path: string) => Promise<string>) | undefined;
  /** Also opens a web URL in the system's browser. */
  readonly openResource?:
    | ((directory: WorkbenchDirectory, path: string, metadata?: AttachmentMetadata) => Promise<unknown>)
    | undefined;
  readonly openMarkdownResource?: FileAction | undefined;
  readonly saveResource?: FileAction | undefined;
  /** Asks where in the knowledge centre the file goes. */
  readonly saveToKnowledge?:
    | ((directory: WorkbenchDirectory, path: string, name: string) => void)
    | undefined;
  readonly copyResource?: FileAction | undefined;
  readonly revealResource?: FileAction | undefined;
  readonly resourceRevealTarget?: "finder" | "explorer" | "file-manager" | undefined;
  readonly wikiSave?: ConversationWikiSave | undefined;
  readonly errorMessage?: ((error: unknown) => string) | undefined;
}

/** Whose files a view shows. Keep `actions` and `onPreview` stable: every file control depends on them. */
export interface ResourceProps {
  readonly actions: ResourceActions;
  readonly directory: WorkbenchDirectory | undefined;
  /** Shows the target in the preview pane. */
  readonly onPreview?: ((target: PreviewTarget) => void) | undefined;
}

export interface BrowserPageProps {
  readonly url: string;
  readonly title: string;
  /** A new key creates a new guest. */
  readonly reloadKey: number;
  readonly onNavigate: (url: string) => void;
}

/** Resolves to whether the request went out, or to why it did not. */
export type RequestEdits = (request: {
  readonly file: ArtifactEditRequest["file"];
  readonly annotations: readonly {
    readonly target: MarkTarget;
    readonly comment: string;
    readonly userText: string;
  }[];
}) => Promise<boolean | { readonly errorMessage: string }>;

export interface PreviewPaneProps extends ResourceProps {
  readonly target: PreviewTarget;
  /**
   * For a pane beside its page: the control that the user has opened it with. It gives the pane the focus, and gets that
   * back when the pane closes. Null if the pane has opened by itself.
   */
  readonly opener?: HTMLElement | null;
  /** The file is read again when this changes: pass its `updatedAt` from the outputs. */
  readonly revision?: number | undefined;
  readonly renderBrowserPage?: ((props: BrowserPageProps) => ReactNode) | undefined;
  /** Lets the user mark places in the file and ask for changes. */
  readonly onRequestEdits?: RequestEdits | undefined;
  /** Under which the wanted changes are kept until they are sent. Names the account and the workspace. */
  readonly draftKey?: string | undefined;
  readonly onClose: () => void;
}
