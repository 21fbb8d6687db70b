/** A file that the page hands over by its content. */
export interface WorkbenchByteFile {
  readonly name: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
  readonly sourcePath?: string;
  /** Where the file lay in the folder that the user attached; ends with its name. */
  readonly relativePath?: string;
}

/** A file that the page hands over by its place on disk. */
export interface WorkbenchNativeFile {
  readonly sourcePath: string;
  readonly name: string;
  readonly size: number;
  readonly relativePath?: string;
}

/** What a page learns of a staged file. The path of the user's own file stays in the host. */
export interface StagedWorkbenchAttachment {
  readonly id: string;
  readonly mediaType: string;
  readonly name: string;
  readonly size: number;
  /** The size before redaction. */
  readonly sourceSize: number;
  /** The copy, relative to the working directory. */
  readonly path: string;
  readonly relativePath?: string;
}

interface Preview<Kind extends string, Content> {
  readonly kind: Kind;
  readonly content: Content;
  readonly mediaType: string;
  readonly name: string;
}

/**
 * The content is a viewer's URL for "SPREADSHEET" and "OFFICE", and the media type for "DOWNLOAD". HTML stays
 * UTF-8 up to the page: as a string, its megabytes would hold up the host at every step of the way.
 */
export type OfficeDocumentPreview = (
  | Preview<"PDF" | "HTML_SANDBOX", Uint8Array>
  | Preview<"TEXT" | "SPREADSHEET" | "OFFICE" | "DOWNLOAD", string>
) & {
  /** Text and tables only, without the document's layout. */
  readonly contentOnly?: true;
  /** What is noted beside the text. A viewer shows it by itself. */
  readonly comments?: readonly string[];
  readonly annotationSource?: Uint8Array;
};

/** The content of a "WEB_APP" is the URL at which it runs. */
export type WorkbenchResourcePreview =
  | OfficeDocumentPreview
  | Preview<"IMAGE" | "VIDEO" | "AUDIO", Uint8Array>
  | Preview<"WEB_APP", string>;

export interface WorkbenchFileContent {
  readonly bytes: Uint8Array;
  readonly mediaType: string;
  readonly name: string;
}
