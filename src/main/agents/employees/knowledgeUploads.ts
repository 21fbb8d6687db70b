/*
 * Reads and saves the knowledge upload policy, authorises batches, and uploads or previews single
 * files. Both file paths go through prepareFile, which checks the names, type and size and
 * replaces the bytes when desensitisation yields another file. An upload then transfers the file
 * and registers the resulting file id as a source, while a preview sends the content inline and
 * registers nothing. The registration helper is shared by the whole module.
 */
import type { KnowledgeFileInput } from "@corvane/client-sdk/agents/inputs.ts";
import { KNOWLEDGE_MEDIA_TYPES, type KnowledgeUploadPolicy } from "@corvane/client-sdk/agents/knowledge.ts";
import {
  KNOWLEDGE_PREVIEW_MAX_FILE_BYTES,
  KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
} from "@corvane/client-sdk/agents/limits.ts";
import type { UploadRequest } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { filled } from "@corvane/client-sdk/validation/schemas.ts";
import { prepareDesensitizationFile } from "../../desensitization/gateway.ts";
import { chatFileSteps, createFileRegistration, uploadFile } from "../../files/upload.ts";
import { decodeBase64, type AgentsContext } from "../context.ts";
import { preserveKnowledgeSourceProblem } from "./knowledge.ts";

/**
 * Used for both failure kinds of uploadFile, so the retry in uploadKnowledgeSource recognises
 * either by this single code.
 */
const UPLOAD_FAILED = "DESKTOP_AGENT_KNOWLEDGE_UPLOAD_FAILED";

/**
 * Created once at module level, so separate knowledgeUploads objects share it; creating it per
 * call would separate their registrations.
 */
const registerOnce = createFileRegistration();

/**
 * Both ends are allowed: 1 byte and exactly maxBytes pass, 0 and maxBytes + 1 throw.
 */
function requireSize({ length }: Uint8Array, maxBytes: number): void {
  if (length < 1 || length > maxBytes) throw new Error("DESKTOP_AGENT_KNOWLEDGE_SIZE_INVALID");
}

/** The file as it may leave this computer. */
async function prepareFile(workspaceId: string, input: KnowledgeFileInput, maxBytes: number) {
  for (const name of [input.fileName, input.displayName])
    parse(filled(255), name, "DESKTOP_AGENT_KNOWLEDGE_NAME_INVALID");
  // Lower case is used for the lookup and for everything sent later, so "Application/PDF" is
  // handled as "application/pdf".
  const mediaType = input.mediaType.toLowerCase();
  if (!KNOWLEDGE_MEDIA_TYPES.includes(mediaType)) throw new Error("DESKTOP_AGENT_KNOWLEDGE_TYPE_INVALID");
  const bytes = decodeBase64(input.content, "DESKTOP_AGENT_KNOWLEDGE_CONTENT_INVALID");
  requireSize(bytes, maxBytes);
  const original = { fileName: input.fileName, mediaType, bytes };
  const file = await prepareDesensitizationFile(workspaceId, original);
  // The prepared file can differ in length from the input, so the limit is applied again to the
  // bytes that will be sent.
  requireSize(file.bytes, maxBytes);
  // Compares object identity, not content. This relies on the gateway handing back the same object
  // when it changed nothing; an equal copy would count as redacted, losing the caller's display
  // name and upload grant.
  const isRedacted = file !== original;
  return { file, isRedacted, displayName: isRedacted ? file.fileName : input.displayName };
}

export const knowledgeUploads = ({ client, target, baseUrl, fetchImpl }: AgentsContext) => ({
  async knowledgeUploadPolicy(workspaceId: string) {
    const { path, bearer } = await target(workspaceId);
    return client.getEmployeeKnowledgeUploadPolicyV1(...path, bearer);
  },

  async saveKnowledgeUploadPolicy(
    workspaceId: string,
    input: Omit<KnowledgeUploadPolicy, "version"> & { readonly expectedVersion: number },
  ) {
    const { path, bearer } = await target(workspaceId);
    return client.updateEmployeeKnowledgeUploadPolicyV1(...path, input, bearer);
  },

  async authorizeKnowledgeUploadBatch(
    workspaceId: string,
    employeeId: string,
    files: readonly UploadRequest[],
  ) {
    const { path, bearer } = await target(workspaceId, employeeId);
    return (await client.authorizeEmployeeKnowledgeUploadBatchV1(...path, { files }, bearer)).items;
  },

  async uploadKnowledgeSource(
    workspaceId: string,
    employeeId: string,
    input: KnowledgeFileInput,
  ): Promise<void> {
    const scope = await target(workspaceId, employeeId);
    const { path, bearer } = scope;
    const { file, isRedacted, displayName } = await prepareFile(
      workspaceId,
      input,
      KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
    );
    // Called with a grant it uses that one; called without, it asks the client for a new one. The
    // retry below depends on this, and runs at most once, only for UPLOAD_FAILED.
    const transfer = (granted?: KnowledgeFileInput["authorization"]) =>
      uploadFile(
        { baseUrl, fetchImpl, codes: { uriInvalid: UPLOAD_FAILED, uploadFailed: UPLOAD_FAILED } },
        file,
        {
          authorize: async (request, options) =>
            granted ?? client.authorizeDigitalEmployeeKnowledgeUploadV1(...path, request, bearer, options),
          commit: chatFileSteps(client, scope).commit,
        },
      );
    // The batch authorised the original bytes, and its grant may have expired while earlier files were sent.
    const upload = () =>
      transfer(isRedacted ? undefined : input.authorization).catch((failure: unknown) =>
        failureCode(failure) === UPLOAD_FAILED ? transfer() : Promise.reject(failure),
      );
    // Without access settings the source is registered as WORKSPACE with no actors.
    const { visibility: recallVisibility = "WORKSPACE", actorIds: recallActorIds = [] } = input.access ?? {};
    // The key is JSON of the path and display name, so the parts cannot run together. The upload
    // supplies the file id that the last callback registers, and only that registration is wrapped
    // for source problems.
    await registerOnce(JSON.stringify([path, displayName]), file, upload, (fileId) =>
      preserveKnowledgeSourceProblem(() =>
        client.registerDigitalEmployeeKnowledgeSourceV1(
          ...path,
          { fileId, displayName, recallVisibility, recallActorIds },
          bearer,
        ),
      ),
    );
  },

  async previewKnowledgeSource(workspaceId: string, employeeId: string, input: KnowledgeFileInput) {
    const { path, bearer } = await target(workspaceId, employeeId);
    const { file, displayName } = await prepareFile(workspaceId, input, KNOWLEDGE_PREVIEW_MAX_FILE_BYTES);
    // The size limit applied to the raw bytes; base64 makes the body about a third larger, so 300
    // bytes become 400 characters.
    const body = { displayName, mediaType: file.mediaType, contentBase64: file.bytes.toBase64() };
    return client.previewDigitalEmployeeKnowledgeContentV1(...path, body, bearer);
  },
});
