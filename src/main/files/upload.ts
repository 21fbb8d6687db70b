import { createHash } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
import type {
  FileRecord,
  UploadGrant,
  UploadRequest,
} from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { resolveUploadUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { runDesensitizationFileTransfer } from "../desensitization/gateway.ts";
import { blobInParts } from "./blobInParts.ts";
import type { FileTransferControl } from "./transferDeadline.ts";

/** Every file reaches the control plane in three steps: authorise, PUT the bytes to a signed URL, commit. */

type UploadOptions = Pick<RequestInit, "cache" | "redirect" | "signal">;

const DIGEST_STEP_BYTES = 1024 * 1024;

/** The signed URL stands in for a token. The transport rejects requests that set their own length. */
export const desktopUploadRequest = async (
  bytes: Uint8Array | Blob,
  mediaType: string,
  options: UploadOptions = {},
): Promise<RequestInit> => ({
  method: "PUT",
  headers: { "Content-Type": mediaType },
  body: bytes instanceof Blob ? bytes : await blobInParts(bytes),
  ...options,
});

/** The URL that an authorisation names, which must be the control plane's own. */
export function trustedUploadUrl(uploadUri: unknown, baseUrl: string, code: string): string {
  const url = isString(uploadUri) ? resolveUploadUrl(baseUrl, uploadUri) : undefined;
  if (url === undefined) throw new Error(code);
  return url;
}

export interface UploadSource {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

/** A blob stays on disk, and is read as it is hashed and sent. */
type UploadContent = Omit<UploadSource, "bytes"> & { readonly bytes: Uint8Array | Blob };

/** The connection to the control plane, and the service's own failure codes. */
export interface UploadTransport {
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly codes: {
    readonly uriInvalid: string;
    /** A function picks the code from the response that rejected the bytes; without a response, the network failed. */
    readonly uploadFailed: string | ((response?: Response) => string | Promise<string>);
  };
}

export interface UploadSteps<Grant, Result> {
  readonly authorize: (request: UploadRequest, options: CallOptions) => Promise<Grant>;
  readonly commit: (grant: Grant, request: UploadRequest, options: CallOptions) => Promise<Result>;
}

/** Hashes in steps: Web Crypto would first copy all of a large file on the event loop. */
export async function describeUpload({ fileName, mediaType, bytes }: UploadContent): Promise<UploadRequest> {
  if (!(bytes instanceof Blob))
    return { fileName, mediaType, length: bytes.length, sha256: await digestParts(bytes) };
  const hash = createHash("sha256");
  for (let start = 0; start < bytes.size; start += DIGEST_STEP_BYTES)
    hash.update(await bytes.slice(start, start + DIGEST_STEP_BYTES).bytes());
  return { fileName, mediaType, length: bytes.size, sha256: hash.digest("hex") };
}

/** The middle step alone, for services that keep authorisations or commits of their own. */
export async function putUpload(
  { baseUrl, fetchImpl, codes: { uriInvalid, uploadFailed } }: UploadTransport,
  uploadUri: string,
  { bytes, mediaType }: UploadContent,
  signal: AbortSignal,
): Promise<void> {
  const url = trustedUploadUrl(uploadUri, baseUrl, uriInvalid);
  const failureCode = (response?: Response) =>
    isString(uploadFailed) ? uploadFailed : uploadFailed(response);
  const request = await desktopUploadRequest(bytes, mediaType, {
    cache: "no-store",
    redirect: "error",
    signal,
  });
  signal.throwIfAborted();
  let response: Response;
  try {
    response = await fetchImpl(url, request);
  } catch (cause) {
    signal.throwIfAborted();
    throw new Error(await failureCode(), { cause });
  }
  try {
    if (!response.ok) throw new Error(await failureCode(response));
  } finally {
    // An unread body would hold the connection.
    void response.body?.cancel().catch(() => {});
  }
}

/**
 * Uploads a file that has already passed redaction. It runs as a file transfer of its own, with that
 * deadline and cancellation, unless the caller is inside one and passes its `control`.
 */
export function uploadFile<Grant extends { readonly uploadUri: string }, Result>(
  transport: UploadTransport,
  file: UploadContent,
  { authorize, commit }: UploadSteps<Grant, Result>,
  control?: FileTransferControl,
): Promise<Result> {
  const transfer = async ({ signal, committing }: FileTransferControl) => {
    const request = await describeUpload(file);
    signal.throwIfAborted();
    const grant = await authorize(request, { signal });
    await putUpload(transport, grant.uploadUri, file, signal);
    committing();
    return await commit(grant, request, { signal });
  };
  return control ? transfer(control) : runDesensitizationFileTransfer(transfer);
}

/** The steps for a file that belongs to its uploader: attachments of chats, feedback and previews. */
export const chatFileSteps = (
  client: Pick<ControlPlaneClient, "authorizeChatFileUploadV1" | "commitWorkItemFileUploadV1">,
  { tenantId, workspaceId, bearer }: Readonly<Record<"tenantId" | "workspaceId" | "bearer", string>>,
  purpose?: "PREVIEW",
): UploadSteps<UploadGrant, FileRecord> => ({
  authorize: (request, options) =>
    client.authorizeChatFileUploadV1(
      tenantId,
      workspaceId,
      { ...request, ...(purpose && { purpose }) },
      bearer,
      options,
    ),
  commit: ({ uploadId }, { sha256 }, options) =>
    client.commitWorkItemFileUploadV1(tenantId, workspaceId, uploadId, { sha256 }, bearer, options),
});

/**
 * For files that are registered once they have been uploaded. Another try after a lost response registers the same
 * upload, which the control plane knows by its id, and makes no second record.
 */
export function createFileRegistration() {
  const unconfirmed = new Map<string, string>();
  return async <Result>(
    owner: string,
    { fileName, bytes }: UploadSource,
    upload: () => Promise<{ readonly id: string }>,
    register: (fileId: string) => Promise<Result>,
  ): Promise<Result> => {
    const key = JSON.stringify([owner, fileName, await digestParts(bytes)]);
    const earlier = unconfirmed.get(key);
    const fileId = earlier ?? (await upload()).id;
    unconfirmed.delete(key);
    try {
      return await register(fileId);
    } catch (failure) {
      if (isNetworkConnectionFailure(failure)) unconfirmed.set(key, fileId);
      // What has arrived after all may have been deleted since.
      else if (earlier !== undefined) return register((await upload()).id);
      throw failure;
    }
  };
}
