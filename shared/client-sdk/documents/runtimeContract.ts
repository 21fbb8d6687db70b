/** What the document component manager, a module that ships with the agent runtime, offers to the host. */

/** From the agent runtime's folder. */
export const DOCUMENT_RUNTIME_PATH = "assets/document-runtime/runtime.mjs";

export type DocumentEnvironment = Record<string, string | undefined>;
export type DocumentCapability = "python" | "office";

export type OfficeFamily = "text" | "spreadsheet" | "presentation";

/** What kind of program has made a file with this extension. */
export function officeFamily(extension: string): OfficeFamily | undefined {
  if (/^\.(?:do[ct][xm]?|odt|rtf)$/i.test(extension)) return "text";
  if (/^\.(?:xl[st][xm]?|ods)$/i.test(extension)) return "spreadsheet";
  return /^\.(?:p(?:pt|ot|ps)[xm]?|odp)$/i.test(extension) ? "presentation" : undefined;
}

export interface OfficeInventory {
  readonly applications: readonly {
    readonly family: OfficeFamily;
    readonly automation: "windows-com";
    readonly progId: string;
  }[];
}

export interface DocumentComponent {
  readonly executable: string;
}

export interface DocumentRuntime {
  inspectSystemOffice(): Promise<OfficeInventory>;
  /** With the first application for the source's family, by its extension. */
  convertOfficeWithCom(
    inventory: OfficeInventory,
    source: string,
    directory: string,
    format: "pdf",
  ): Promise<{ readonly path: string }>;
  ensureDocumentRuntime(
    capability: DocumentCapability,
    options: { readonly environment: DocumentEnvironment; readonly signal?: AbortSignal | undefined },
  ): Promise<DocumentComponent>;
  documentEnvironment(
    base: DocumentEnvironment,
    python?: DocumentComponent,
    office?: DocumentComponent,
  ): DocumentEnvironment;
}
