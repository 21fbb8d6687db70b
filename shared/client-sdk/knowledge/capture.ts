/** Web capture turns a public page into a Word document on the user's computer; an upload brings it into a library. */

export const CAPTURE_STAGES = [
  "VALIDATING",
  "ROBOTS",
  "FETCHING",
  "RENDERING",
  "EXTRACTING",
  "RESOLVING_ASSETS",
  "GENERATING_DOCUMENT",
  "READY",
] as const;

export type CaptureStage = (typeof CAPTURE_STAGES)[number];

/** Each is the key of a text below "knowledgeCenter.". */
export const CAPTURE_WARNINGS = [
  "webCaptureListing",
  "webCapturePagination",
  "webCaptureShort",
  "webCapturePartialRendering",
  "webCaptureMissingImages",
] as const;

export type CaptureWarning = (typeof CAPTURE_WARNINGS)[number];

/** Each is the key of a text below "knowledgeCenter.". */
export type CaptureErrorCode =
  | "sourceAddressDenied"
  | "robotsDenied"
  | "sourceRobotsUnavailable"
  | "sourceRedirectLimit"
  | "sourceAccessDenied"
  | "sourceUnavailable"
  | "sourceTypeUnsupported"
  | "sourceTooLarge"
  | "sourceTimeout"
  | "sourceContentEmpty"
  | "sourceCancelled"
  | "sourceBusy"
  | "sourceComponentMissing"
  | "sourceComponentInvalid"
  | "sourceComponentUnavailable"
  | "previewExpired"
  | "accessDenied"
  | "invalidInput";

export interface WebCaptureSummary {
  readonly title: string;
  /** After redirects, with the fragment. */
  readonly finalUrl: string;
  readonly renderMode: "HTTP" | "BROWSER";
  readonly quality: "ACCEPT" | "REVIEW_REQUIRED";
  readonly warnings: readonly CaptureWarning[];
}

/** What the control plane hears of a captured page before it issues an upload token. */
export interface WebCaptureMetadata {
  readonly title: string;
  readonly finalUrl: string;
  readonly author?: string;
  readonly publishedAtRaw?: string;
  readonly language?: string;
  readonly extractorVersion: string;
  readonly capturedAt: string;
  /** Lower-case hexadecimal SHA-256 of the document. */
  readonly contentDigest: string;
}

export interface CaptureComponentStatus {
  readonly installed: boolean;
  readonly installing: boolean;
  readonly percent: number;
  readonly available: boolean;
  readonly browserSupported: boolean;
  readonly version?: string;
  /** Only where the application itself captures pages, so that there is nothing to install. */
  readonly bundled?: true;
}

export interface CaptureJobStatus {
  readonly id: string;
  readonly state: "RUNNING" | "READY" | "FAILED" | "CANCELLED";
  readonly stage: CaptureStage;
  /** Rises with each change. */
  readonly version: number;
  /** ISO 8601; the job and its document are forgotten then. */
  readonly expiresAt: string;
  /** Present once the job is ready. */
  readonly result?: WebCaptureSummary;
  /** A `CaptureErrorCode` or a code of the control plane. */
  readonly errorCode?: string;
}

/** The body that starts a capture. Further fields are passed on to the control plane. */
export interface CaptureStart {
  readonly url: string;
  readonly libraryId: string;
  readonly maintenance: boolean;
}

/** What an upload needs besides the document's bytes. */
export interface PreparedCaptureName {
  readonly filename: string;
  /** Goes into the upload's privacy record as `sourceToken`. */
  readonly sourceToken: string;
}

/** Knowledge resources that this computer answers itself. */
export const captureResources = {
  /** Answers a `CaptureComponentStatus`. */
  status: "sources/local-capture/status",
  /** Answers a `CaptureComponentStatus`. */
  install: "sources/local-capture/install",
  /** Takes a `CaptureStart` and answers a `CaptureJobStatus`. */
  start: "sources/web-captures",
  /** Answers a `CaptureJobStatus`. */
  job: (jobId: string) => `sources/web-captures/${jobId}`,
  /** Answers a `CaptureJobStatus`. */
  cancel: (jobId: string) => `sources/web-captures/${jobId}/cancel`,
  /** Answers a `PreparedCaptureName`. */
  prepare: (jobId: string) => `sources/web-captures/${jobId}/prepare`,
  /** Answers the document's bytes. */
  artifact: (jobId: string) => `sources/web-captures/${jobId}/artifact`,
} as const;

/** The control plane's resource that is asked before a capture starts, and again with its metadata. */
export const CAPTURE_AUTHORIZE_RESOURCE = "sources/local-capture/authorize";
