/*
 * Uploads the files attached to a manual run and returns the run's values with a record of each
 * stored file added. The attachments are prepared first, then uploaded one after another, each
 * authorized through the orchestration. A failed upload rejects the whole call, so no partly
 * filled values are returned.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { UploadRequest } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { ManualRunAttachment } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { prepareDesensitizationFiles } from "../../desensitization/gateway.ts";
import { chatFileSteps, uploadFile } from "../../files/upload.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

export interface RunFileTransport {
  readonly client: ControlPlaneClient;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
}

const codes = {
  uriInvalid: "DESKTOP_ORCHESTRATION_UPLOAD_URI_INVALID",
  uploadFailed: "DESKTOP_ORCHESTRATION_UPLOAD_FAILED",
};

/** The values with the files in place: each under its key, beside those that an earlier start has uploaded. */
export async function uploadManualRunAttachments(
  { client, ...transport }: RunFileTransport,
  scope: WorkspaceApiScope,
  orchestrationId: string,
  values: ValueRecord,
  attachments: readonly ManualRunAttachment[],
): Promise<ValueRecord> {
  const prepared = await prepareDesensitizationFiles(scope.workspaceId, attachments);
  // Works on a copy, so the caller's values stay unchanged.
  const given = new Map(Object.entries(values));
  // They belong to the orchestration, as its runs do.
  const authorize = (request: UploadRequest, options: CallOptions) =>
    scope.api.authorizeOrchestrationFileUploadV1(orchestrationId, request, options);
  // Parallel uploads of one workspace conflict in the file service.
  for (const [index, { fileName, mediaType, bytes }] of prepared.entries()) {
    // An empty media type becomes undefined, so it counts as not given.
    const file = { fileName, mediaType: attachmentUploadMediaType(fileName, mediaType || undefined), bytes };
    // authorize stands after the spread and so replaces a step of that name from chatFileSteps.
    const stored = await uploadFile({ ...transport, codes }, file, {
      ...chatFileSteps(client, scope),
      authorize,
    });
    // The key is found by position, which relies on the prepared files keeping the order of the
    // attachments. Without a key there, the file goes under "files".
    const key = attachments[index]?.key ?? "files";
    const earlier = given.get(key);
    // Builds a new array each time. One earlier record and two attachments under the same key end
    // as three entries, the earlier one first. An earlier value that is not an array is replaced.
    given.set(key, [
      ...(Array.isArray(earlier) ? (earlier as unknown[]) : []),
      { id: stored.id, name: stored.fileName, mediaType: stored.mediaType, size: stored.length },
    ]);
  }
  return Object.fromEntries(given);
}
