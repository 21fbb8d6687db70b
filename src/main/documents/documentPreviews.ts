/*
 * Turns a file's bytes into a preview that a page can show. The bytes pass redaction, are uploaded
 * as a preview source, and the control plane is then asked repeatedly until it grants a preview or
 * the attempts run out. An office grant's viewer goes through the frame registry before its URL is
 * returned. Identical requests that overlap share one upload and one polling loop through a map of
 * pending promises.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { attachmentUploadMediaType, UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import {
  isOfficePreview,
  parseFilePreviewGrant,
  type FilePreviewGrant,
} from "@corvane/client-sdk/files/previewGrant.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { requestText } from "@corvane/client-sdk/validation/checks.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { sleep } from "../../shared/async/sleep.ts";
import { prepareDesensitizationFile } from "../desensitization/gateway.ts";
import type { FileTransferControl } from "../files/transferDeadline.ts";
import { chatFileSteps, uploadFile, type UploadSource } from "../files/upload.ts";
import type { ScopeIdentity, WorkspaceScope } from "../identity/workspaceScope.ts";
import { INPUT_INVALID, workItemScope } from "../workItems/context.ts";
import type { DesktopDocumentOfficeFrames } from "./officeFrames.ts";

const RETRY_AFTER_MS = 3000;
/**
 * Twenty attempts have nineteen waits between them, so an exact preview sleeps for at most 57
 * seconds, and a reader's five attempts for at most 12.
 */
const MAX_ATTEMPTS = 20;
/** For a reader, who gets the local conversion after that. Both at once would only slow each other down. */
const MAX_READER_ATTEMPTS = 5;
/**
 * Bounds the media type as well as the file name.
 */
const MAX_NAME_LENGTH = 255;

type FileScope = Pick<WorkspaceScope, "tenantId" | "workspaceId" | "bearer">;

export type ViewerPreview =
  | { readonly status: "pending"; readonly retryAfterMs: number }
  | {
      readonly status: "ready";
      readonly kind: FilePreviewGrant["kind"];
      readonly mediaType: string;
      /** The registered viewer URL; absent for the kinds that have no viewer. */
      readonly content?: string;
    };

export interface DocumentPreviewOptions {
  readonly client: ControlPlaneClient;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly frames: DesktopDocumentOfficeFrames;
  readonly identity: ScopeIdentity;
}

/** A preview's upload has no deadline, and nobody can cancel it. */
const UNCONTROLLED: FileTransferControl = {
  signal: new AbortController().signal,
  committing: () => undefined,
};

/**
 * Runs twice for a workbench preview: before the key is built, so that the key holds the final
 * name and media type, and again in `uploadPreviewSource`, which can also be called directly.
 */
function describeSource({ bytes, fileName, mediaType }: UploadSource): UploadSource {
  if (bytes.length === 0) throw new Error("DESKTOP_WORKBENCH_PREVIEW_SIZE_INVALID");
  const name = requestText(fileName, MAX_NAME_LENGTH, INPUT_INVALID);
  return {
    bytes,
    fileName: name,
    mediaType: attachmentUploadMediaType(
      name,
      requestText(mediaType || UNKNOWN_MEDIA_TYPE, MAX_NAME_LENGTH, INPUT_INVALID),
    ),
  };
}

/** Previews of files through the control plane's office viewer. Pages get the viewer's URL, never a credential. */
export function createDocumentPreviews({
  client,
  baseUrl,
  fetchImpl,
  frames,
  identity,
}: DocumentPreviewOptions) {
  const context = workItemScope(identity);
  // Holds unsettled previews only. It joins concurrent requests and is no cache of results.
  const pendingWorkbenchPreviews = new Map<string, Promise<ViewerPreview>>();
  const codes = {
    uriInvalid: "DESKTOP_WORK_FILE_UPLOAD_URI_INVALID",
    uploadFailed: "DESKTOP_WORKBENCH_PREVIEW_UPLOAD_FAILED",
  };

  /** Stores a private copy of a file that has passed redaction, and returns its id. The copy expires by itself. */
  async function uploadPreviewSource(
    scope: FileScope,
    file: UploadSource,
    control = UNCONTROLLED,
  ): Promise<string> {
    const { id } = await uploadFile(
      { baseUrl, fetchImpl, codes },
      describeSource(file),
      chatFileSteps(client, scope, "PREVIEW"),
      control,
    );
    // An abort that arrived while the upload was finishing surfaces here, so the caller gets no id
    // for it.
    control.signal.throwIfAborted();
    if (!isUuid(id)) throw new Error("DESKTOP_WORK_ITEMS_RESPONSE_INVALID");
    return id.toLowerCase();
  }

  /** Validates, probes and registers a grant's viewer, and returns the URL that a frame may now load. */
  async function registerViewer({ viewerUri }: FilePreviewGrant, fileId: string): Promise<string> {
    // A relative `viewerUri` is resolved against `baseUrl`, an absolute one stays as it is.
    // `URL.parse` returns null instead of throwing, so unparsable text still reaches `admit`,
    // whose refusal becomes the error below.
    const url = await frames.admit(URL.parse(viewerUri ?? "", baseUrl)?.href ?? "", fileId, fetchImpl);
    if (url === undefined) throw new Error("DESKTOP_WORK_FILE_PREVIEW_URI_INVALID");
    return url;
  }

  // Asks once and never waits. A pending grant is a normal result that the caller may retry, while
  // any other status but ready is an error.
  async function loadViewer(
    { tenantId, workspaceId, bearer }: FileScope,
    fileId: string,
  ): Promise<ViewerPreview> {
    const response = parseFilePreviewGrant(
      await client.getFilePreviewV1(tenantId, workspaceId, fileId, bearer),
    );
    if (response.status === "pending") return { status: "pending", retryAfterMs: RETRY_AFTER_MS };
    if (response.status !== "ready") throw new Error("DESKTOP_WORK_FILE_PREVIEW_UNAVAILABLE");
    const { grant } = response;
    // Checked before the viewer is registered, so a grant refused here leaves no frame behind.
    if (!isSafePreviewMediaType(grant.kind, grant.mediaType))
      throw new Error("DESKTOP_WORK_FILE_PREVIEW_MEDIA_INVALID");
    const content = isOfficePreview(grant) ? await registerViewer(grant, fileId) : undefined;
    return { status: "ready", kind: grant.kind, mediaType: grant.mediaType, ...(content && { content }) };
  }

  async function uploadAndLoad(
    scope: WorkspaceScope,
    file: UploadSource,
    isExact: boolean,
  ): Promise<ViewerPreview> {
    const fileId = await uploadPreviewSource(scope, file);
    for (let attempt = 1; ; attempt += 1) {
      // The first attempt uses the scope of the upload. Later ones ask for a new scope, because
      // the loop can outlast the bearer it began with.
      const preview = await loadViewer(attempt === 1 ? scope : await context(scope.workspaceId), fileId);
      // A reader receives the fifth answer even if it is still pending. An exact request goes on
      // and throws after the twentieth.
      if (preview.status === "ready" || (!isExact && attempt === MAX_READER_ATTEMPTS)) return preview;
      if (attempt === MAX_ATTEMPTS) throw new Error("DESKTOP_DOCUMENT_PAGE_PREVIEW_TIMEOUT");
      await sleep(preview.retryAfterMs);
    }
  }

  /** With `requireIdenticalSource`, it fails for a file that redaction changes, and for a preview that stays pending. */
  async function previewWorkbenchDocument(
    workspaceId: string,
    input: UploadSource,
    requireIdenticalSource = false,
  ): Promise<ViewerPreview> {
    const scope = await context(workspaceId);
    // Taken before redaction, for comparison with the digest of the redacted bytes. It is false
    // when the source may change, which skips the check.
    const original = requireIdenticalSource && (await digestParts(input.bytes));
    const prepared = await prepareDesensitizationFile(workspaceId, input);
    const digest = await digestParts(prepared.bytes);
    if (original && original !== digest) throw new Error("DESKTOP_DOCUMENT_PAGE_SOURCE_CHANGED");
    const file = describeSource(prepared);
    const { tenantId, actorId, role, bearer } = scope;
    // Role and bearer are part of the key, so a request under another login never joins this one.
    // The exact flag is too, because it changes how long the loop runs and how it ends. Digesting
    // the list also keeps the bearer itself out of the map.
    const key = await digestParts(
      JSON.stringify([
        tenantId,
        actorId,
        role,
        bearer,
        workspaceId,
        file.fileName,
        file.mediaType,
        digest,
        requireIdenticalSource,
      ]),
    );
    // There is no await between the lookup and `set`, so two equal requests can't both start an
    // upload. The entry goes on failure as well, which lets the next request try again.
    const preview =
      pendingWorkbenchPreviews.get(key) ??
      uploadAndLoad(scope, file, requireIdenticalSource).finally(() => pendingWorkbenchPreviews.delete(key));
    pendingWorkbenchPreviews.set(key, preview);
    // Callers that share a promise each get their own object.
    return { ...(await preview) };
  }

  return { uploadPreviewSource, registerViewer, loadViewer, previewWorkbenchDocument };
}

export type DocumentPreviews = ReturnType<typeof createDocumentPreviews>;
