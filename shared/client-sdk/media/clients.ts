import { createOperationClient } from "../controlPlane/client.ts";
import {
  mediaGenerationRequest,
  mediaOperations,
  type MediaAnalysisRequest,
  type MediaGenerationJob,
  type SpeechFileJob,
} from "../controlPlane/operations/media.ts";
import { parse } from "../validation/parse.ts";
import { uuid } from "../validation/schemas.ts";

export type SpeechFileOperation =
  | { readonly action: "start"; readonly fileId: string }
  | { readonly action: "read" | "cancel" | "retry"; readonly jobId: string };

export type MediaGenerationOperation =
  | { readonly action: "start"; readonly request?: unknown }
  | { readonly action: "read" | "content"; readonly jobId?: unknown };

const mediaClient = (baseUrl: string, fetchImpl?: typeof fetch) =>
  createOperationClient(mediaOperations, {
    baseUrl,
    surface: "desktop",
    ...(fetchImpl && { fetch: fetchImpl }),
  });

export function createSpeechFileClient(baseUrl: string) {
  const client = mediaClient(baseUrl);
  const byAction = {
    read: client.getSpeechFileJobV1,
    cancel: client.cancelSpeechFileJobV1,
    retry: client.retrySpeechFileJobV1,
  };
  return (
    tenantId: string,
    workspaceId: string,
    bearer: string,
    operation: SpeechFileOperation,
  ): Promise<SpeechFileJob> =>
    operation.action === "start"
      ? client.startSpeechFileJobV1(tenantId, workspaceId, { fileId: operation.fileId }, bearer)
      : byAction[operation.action](tenantId, workspaceId, operation.jobId, bearer);
}

export function createMediaAnalysisClient(baseUrl: string) {
  const client = mediaClient(baseUrl);
  return (
    tenantId: string,
    workspaceId: string,
    bearer: string,
    request: MediaAnalysisRequest,
    signal?: AbortSignal,
  ) => client.analyzeMediaV1(tenantId, workspaceId, request, bearer, { signal });
}

export interface MediaGenerationClientOptions {
  readonly baseUrl: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  /** The whole header value. */
  readonly authorization: string;
  readonly fetch: typeof fetch;
}

export function createMediaGenerationClient(options: MediaGenerationClientOptions) {
  const { baseUrl, tenantId, workspaceId } = options;
  const client = mediaClient(baseUrl, options.fetch);
  const bearer = options.authorization.replace(/^Bearer /, "");
  const INVALID = "MEDIA_GENERATION_INPUT_INVALID";
  return async (
    operation: MediaGenerationOperation,
    signal: AbortSignal,
  ): Promise<MediaGenerationJob | Uint8Array> => {
    if (operation.action === "start") {
      const request = parse(mediaGenerationRequest, operation.request, INVALID);
      return client.startMediaGenerationJobV1(tenantId, workspaceId, request, bearer, { signal });
    }
    const job = [tenantId, workspaceId, parse(uuid, operation.jobId, INVALID), bearer, { signal }] as const;
    if (operation.action === "read") return client.getMediaGenerationJobV1(...job);
    const { contentUri } = await client.getMediaGenerationContentV1(...job);
    const response = await options.fetch(new URL(contentUri, baseUrl), { signal, redirect: "manual" });
    if (!response.ok) throw new Error("MEDIA_GENERATION_CONTENT_UNAVAILABLE");
    return new Uint8Array(await response.arrayBuffer());
  };
}
