import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import { copyFiles } from "../../attachments/copyFiles.tsx";
import { createSignal } from "../../data/signal.ts";
import type { Adding } from "./uploads.ts";

/** A file that is read only once somebody really adds it. */
export interface AddableFile {
  readonly name: string;
  readonly byteSize?: number | undefined;
  readonly read: () => Promise<File>;
}

export const addableFile = (file: File): AddableFile => ({
  name: file.name,
  byteSize: file.size,
  read: () => Promise.resolve(file),
});

/** The host reads sounds and films from the disk, as they may be too large for a page. */
const isDocument = ({ name }: File) => knowledgeMediaMaximumBytes(name) === undefined;

/** Files that somebody has just chosen. */
export const addableFiles = async (files: readonly File[]): Promise<AddableFile[]> =>
  (await copyFiles(files, isDocument)).map(addableFile);

/** A stored file, by the address from which the page downloads it. */
export const addableStoredFile = (name: string, href: string, byteSize?: number): AddableFile => ({
  name,
  byteSize,
  async read() {
    const response = await fetch(href, { cache: "no-store" });
    if (!response.ok) throw new Error("notFound");
    return new File([await response.blob()], name);
  },
});

export type AddingMode = "files" | "page" | "blank";

export interface KnowledgeAddition {
  readonly mode?: AddingMode;
  /** Where it goes unless the member chooses otherwise; `PERSONAL_LIBRARY` for their own documents. */
  readonly libraryId?: string | undefined;
  readonly folderId?: string | null | undefined;
  /** Of a conversation or a work item. The dialog then asks only where they go. */
  readonly files?: readonly AddableFile[] | undefined;
  /** A document's next version. Its file is on a list of its own, and goes where the document is. */
  readonly version?: { readonly title: string; readonly adding: Adding };
}

/** Opens the dialog that adds files, web pages and blank documents, from anywhere in the page. */
export const { emit: requestKnowledgeAddition, subscribe: subscribeKnowledgeAddition } =
  createSignal<KnowledgeAddition>();
