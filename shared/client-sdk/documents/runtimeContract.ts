/** What the document component manager, a module that ships with the agent runtime, offers to the host. */

/** From the agent runtime's folder. */
export const DOCUMENT_RUNTIME_PATH = "assets/document-runtime/runtime.mjs";

export type DocumentEnvironment = Record<string, string | undefined>;
export type DocumentCapability = "python" | "office";

export interface OfficeInventory {
  readonly applications: readonly {
    readonly family: "presentation";
    readonly automation: "windows-com";
    readonly progId: string;
  }[];
}

export interface DocumentComponent {
  readonly executable: string;
}

export interface DocumentRuntime {
  inspectSystemOffice(): Promise<OfficeInventory>;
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
