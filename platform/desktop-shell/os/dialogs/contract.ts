import type { Locale } from "@corvane/localization";
import type { shellDialogMessages } from "@corvane/localization/messages/shellDialogs.ts";
import type { MessageBox } from "../../interface.ts";

/** The content that a dialog's page renders, and the requests that it can send to the shell. */

export interface MessageContent extends Pick<
  MessageBox,
  "kind" | "message" | "detail" | "buttons" | "defaultButton" | "cancelButton"
> {
  readonly dialog: "message";
  readonly title: string;
  readonly locale: Locale;
}

export type FileTexts = Readonly<Record<keyof typeof shellDialogMessages, string>>;

export interface FileContent {
  readonly dialog: "files";
  readonly title: string;
  readonly locale: Locale;
  readonly select: "file" | "files" | "directory" | "save";
  readonly buttonLabel: string | undefined;
  /** The folder to begin in. */
  readonly folder: string;
  /** The name to save under, or the file to begin at. */
  readonly name: string;
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly places: readonly Place[];
  readonly texts: FileTexts;
}

export type DialogContent = MessageContent | FileContent;

/** All paths of folders end with the system's separator, so that a name can follow. */
export interface Place {
  readonly icon: "home" | "desktop" | "documents" | "downloads" | "computer";
  readonly name: string;
  readonly path: string;
}

export interface Folder {
  readonly path: string;
  /** The folders on the way to it, from the root; the last is the folder itself. */
  readonly trail: readonly { readonly name: string; readonly path: string }[];
}

export interface Details {
  readonly size: number;
  /** Epoch milliseconds. */
  readonly modified: number;
}

/** What a name typed by the user resolves to. */
export type Target =
  | { readonly kind: "folder" | "file" | "new"; readonly path: string; readonly name: string }
  | { readonly kind: "invalid" };

/** The dialog's requests to the shell; a failed one has no usable result. */
export interface DialogRequests {
  /** Increases the window's height to fit the content. */
  grow(by: number): Promise<void>;
  /** The dialog's result, which closes it: the button's number or the chosen paths. */
  finish(result: number | readonly string[]): void;
  /** Opens a folder. Its entries follow in batches. */
  visit(folder: string): Promise<Folder>;
  /** The next names of the folder visited last, folders with a slash at their end; none at the end. */
  more(): Promise<readonly string[]>;
  details(names: readonly string[]): Promise<readonly (Details | null)[]>;
  createFolder(name: string): Promise<void>;
  /** The extension is for a new file whose name has none. */
  resolve(typed: string, extension?: string): Promise<Target>;
}

export type DialogRequest = keyof DialogRequests;
