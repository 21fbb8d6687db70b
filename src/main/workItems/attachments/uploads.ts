/*
 * Sends files to the control plane for a work item, passing them through redaction first. An
 * upload is redacted, authorized, transferred and then committed by its digest; a commit with an
 * unknown outcome is kept in memory, so that a retry joins it. A file can also be redacted ahead
 * of time for a draft, under an id that a later upload passes back, or be staged as a preview
 * source. Tenant and actor are compared again before a prepared file is kept, a preview is sent or
 * an upload is committed, because the sign-in may change during the waits.
 */
import { randomUUID } from "node:crypto";
import { desensitizationTransferError } from "@corvane/client-sdk/desensitization/transfer.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { attachmentUploadMediaType, UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import { requestText } from "@corvane/client-sdk/validation/checks.ts";
import { isFilledText, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import {
  isAttachableSize,
  type AttachmentSource,
  type AttachmentUpload,
  type StagedAttachment,
} from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { normalizeFile } from "@corvane/client-sdk/workItems/responses.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { prepareDesensitizationFile, runDesensitizationFileTransfer } from "../../desensitization/gateway.ts";
import { describeUpload, putUpload } from "../../files/upload.ts";
import { canUseWorkbenchWorkspace } from "../../identity/ownerAccess.ts";
import { INPUT_INVALID, type WorkItemContext } from "../context.ts";
import type { AttachmentOptions } from "./options.ts";
import { createPreparedAttachments, scopeChanged } from "./preparedAttachments.ts";

/**
 * Limits media types as well as file names.
 */
const MAX_NAME_LENGTH = 255;
/**
 * Commits with an unknown outcome stay in the map and count towards this.
 */
const MAX_PENDING_COMMITS = 128;
/**
 * Sign-in failures that rejectionCode turns into one transfer code.
 */
const AUTH_FAILURES = [
  "AUTHENTICATION_REQUIRED",
  "IDENTITY_TOKEN_INVALID",
  "DESKTOP_AUTH_REQUIRED",
  "DESKTOP_AUTH_EXPIRED",
];
const UNCONFIRMED = "DESENSITIZATION_TRANSFER_UNCONFIRMED";

function requireSize({ bytes: { length } }: AttachmentSource): void {
  if (!isAttachableSize(length)) throw new Error("DESKTOP_WORK_FILE_SIZE_INVALID");
}

/** What a failed response says about itself. */
async function problemText(response?: Response): Promise<string | undefined> {
  // A body that can't be read counts as empty, so reading the problem doesn't hide the failed
  // upload behind a second error.
  const text = await response?.text().catch(() => "");
  const parsed = parseJson(text ?? "");
  // A body that isn't JSON is used as it stands. In a JSON object the first filled field wins, so
  // {"title": " Too large "} gives "Too large".
  const problem = parsed === undefined ? text : parsed;
  return (isRecord(problem) ? [problem["detail"], problem["message"], problem["title"]] : [problem])
    .find(isFilledText)
    ?.trim();
}

/** Nothing when the control plane may have stored the file. */
function rejectionCode(failure: unknown): string | undefined {
  const code = failureText(failure);
  // Keeps its own code, so that the caller can tell a changed account from a failed transfer.
  if (code === "DESENSITIZATION_SCOPE_CHANGED") return code;
  return AUTH_FAILURES.includes(code)
    ? "DESENSITIZATION_TRANSFER_AUTH_REQUIRED"
    : desensitizationTransferError(failure);
}

export function attachmentUploads({ core, items, session, baseUrl, fetchImpl, previews }: AttachmentOptions) {
  const { client, context, identity } = core;
  const preparedAttachments = createPreparedAttachments();
  /** By source and target. One whose outcome is unknown stays, so that the file is never attached twice. */
  const pendingCommits = new Map<
    string,
    { readonly sha256: string; readonly promise: Promise<WorkItemFile> }
  >();
  const codes = {
    uriInvalid: "DESKTOP_WORK_FILE_UPLOAD_URI_INVALID",
    // The server's own explanation is preferred to the general code.
    uploadFailed: async (response?: Response) =>
      (await problemText(response)) ?? "DESKTOP_WORK_FILE_UPLOAD_FAILED",
  };

  // Reads the context again after a slow step and compares it with the one from before. Callers go
  // on with the returned context, which belongs to the current sign-in.
  async function sameOwner({ workspaceId, tenantId, actorId }: WorkItemContext): Promise<WorkItemContext> {
    const now = await context(workspaceId);
    if (now.tenantId !== tenantId || now.actorId !== actorId) throw scopeChanged();
    return now;
  }

  /** Takes no signal into the request: the commit outlives its caller. */
  const commit = (
    { tenantId, workspaceId, actorId }: WorkItemContext,
    uploadId: string,
    sha256: string,
    signal: AbortSignal,
  ) =>
    session.commitAttachmentWithAccessToken(async (bearer, sessionActorId) => {
      // The token may belong to a later sign-in than the one that authorized the upload. The
      // session's actor, the current actor and the original actor must all agree, and the
      // workspace must still belong to the same tenant.
      const state = await identity.status();
      const isSame =
        state.authenticated &&
        state.actorId === sessionActorId &&
        state.actorId === actorId &&
        canUseWorkbenchWorkspace(state, workspaceId) &&
        state.workspaces.some((each) => each.id === workspaceId && each.tenantId === tenantId);
      if (!isSame) throw scopeChanged();
      // An abort during the status check still stops the commit here; after this line the request
      // is sent without the signal.
      signal.throwIfAborted();
      return client.commitWorkItemFileUploadV1(tenantId, workspaceId, uploadId, { sha256 }, bearer);
    });

  async function uploadAttachment(
    workspaceId: string,
    workItemId: string,
    input: AttachmentUpload,
  ): Promise<WorkItemFile> {
    const call = await context(workspaceId, workItemId);
    const { tenantId, actorId, bearer } = call;
    const { humanRequestId, purpose } = input;
    // The one purpose is COMMENT, and it excludes a human request, because a file belongs to
    // either a comment or a reply.
    if (purpose !== undefined && (purpose !== "COMMENT" || humanRequestId !== undefined)) {
      throw new Error("DESKTOP_WORK_FILE_PURPOSE_INVALID");
    }
    requireSize(input);
    if (humanRequestId !== undefined)
      await items.loadExecutionHumanRequest(workspaceId, workItemId, humanRequestId);
    // Read for this upload, so a setting changed since the file was prepared takes effect.
    const { desensitizationEnabled } = await items.get(workspaceId, workItemId);
    // Describes the file before redaction; its digest goes into the key below.
    const source = await describeUpload(input);
    const prepared = await preparedAttachments.find(call, input, input.preparedAttachmentId);
    // Redaction recognises the very object that it returned before.
    const redacted = await prepareDesensitizationFile(
      workspaceId,
      prepared ?? input,
      // Once the workspace has switched redaction off, nothing leaves as if the item did not want it.
      desensitizationEnabled || undefined,
      `task:${workItemId}`,
    );
    // Redaction may have changed the length, so the size is checked again.
    requireSize(redacted);
    const fileName = requestText(redacted.fileName, MAX_NAME_LENGTH, INPUT_INVALID);
    const mediaType = attachmentUploadMediaType(
      fileName,
      requestText(redacted.mediaType || UNKNOWN_MEDIA_TYPE, MAX_NAME_LENGTH, INPUT_INVALID),
    );
    const file = { fileName, mediaType, bytes: redacted.bytes };
    // The same bytes object means that redaction left the content alone, and the first digest
    // still holds. Otherwise the digest must be taken from the bytes that are really sent.
    const request =
      file.bytes === input.bytes ? { ...source, fileName, mediaType } : await describeUpload(file);
    const { sha256 } = request;
    // Built from the original name and digest, so a retry finds its entry even if redaction gives
    // other bytes this time. An absent humanRequestId or purpose becomes null in the JSON, which
    // keeps the positions distinct.
    const key = await digestParts(
      JSON.stringify([
        tenantId,
        actorId,
        workspaceId,
        workItemId,
        humanRequestId,
        purpose,
        input.fileName,
        source.sha256,
      ]),
    );
    // The owner types that normalizeFile gets for the committed file, together with the human
    // request's id or else the work item's.
    const ownerTypes = humanRequestId
      ? ["HUMAN_REQUEST"]
      : purpose
        ? ["WORK_ITEM_COMMENT", "WORK_ITEM"]
        : ["WORK_ITEM"];

    function findPending() {
      const pending = pendingCommits.get(key);
      // The same source was committed with other redacted bytes and that outcome is still open.
      // Sending the new bytes could attach the file twice.
      if (pending && pending.sha256 !== sha256) throw new Error(UNCONFIRMED);
      return pending;
    }

    return runDesensitizationFileTransfer(async ({ signal, committing }) => {
      let pending = findPending();
      // The bytes were already transferred, so authorization and upload are skipped and the
      // earlier promise is awaited. If that had failed with an unknown outcome, the retry gets the
      // same answer.
      if (pending) committing();
      else {
        if (pendingCommits.size >= MAX_PENDING_COMMITS) throw new Error("DESENSITIZATION_BUSY");
        const { uploadId, uploadUri } = await (humanRequestId
          ? client.authorizeHumanReplyFileUploadV1(tenantId, workspaceId, humanRequestId, request, bearer, {
              signal,
            })
          : client.authorizeWorkItemFileUploadV1(
              tenantId,
              workspaceId,
              workItemId,
              { ...request, purpose },
              bearer,
              { signal },
            ));
        await putUpload({ baseUrl, fetchImpl, codes }, uploadUri, file, signal);
        committing();
        // Another call for the same file may have started its commit during the awaits above. Its
        // promise is then shared and this uploadId stays uncommitted. Nothing is awaited between
        // this lookup and the set, so no call can slip in between.
        pending = findPending() ?? {
          sha256,
          promise: commit(call, uploadId, sha256, signal).then((committed) =>
            normalizeFile(committed, tenantId, ownerTypes, humanRequestId ?? workItemId),
          ),
        };
        pendingCommits.set(key, pending);
      }
      const stored = await pending.promise.catch((cause: unknown) => {
        const code = rejectionCode(cause);
        // A known rejection means that nothing was stored, so a retry may start afresh. Without a
        // code the entry stays.
        if (code !== undefined) pendingCommits.delete(key);
        throw new Error(code ?? UNCONFIRMED, { cause });
      });
      // Comes before the delete: if the caller gave up although the file was stored, the entry
      // remains and a retry receives that file.
      signal.throwIfAborted();
      pendingCommits.delete(key);
      return stored;
    });
  }

  return {
    uploadAttachment,

    // Redacts a draft's file before its work item is known and returns the id under which
    // uploadAttachment can find it.
    async prepareAttachment(
      workspaceId: string,
      contextId: string,
      input: AttachmentSource,
    ): Promise<string> {
      const call = await context(workspaceId);
      // "draft:new-1" passes; a "task:" context, as uploadAttachment uses, does not.
      if (!/^draft:[\w-]{1,80}$/.test(contextId)) throw new Error("DESENSITIZATION_INPUT_INVALID");
      requireSize(input);
      const source = {
        fileName: requestText(input.fileName, MAX_NAME_LENGTH, INPUT_INVALID),
        mediaType: requestText(input.mediaType, MAX_NAME_LENGTH, INPUT_INVALID),
        bytes: input.bytes,
        lineageId: randomUUID(),
      };
      const file = await prepareDesensitizationFile(workspaceId, source, true, contextId);
      // The owner is checked after redaction, so the result isn't filed under somebody who signed
      // in meanwhile.
      return preparedAttachments.add(await sameOwner(call), source, file);
    },

    async stageEntryPreviewAttachment(
      workspaceId: string,
      input: AttachmentSource,
    ): Promise<StagedAttachment> {
      const before = await context(workspaceId);
      const file = await prepareDesensitizationFile(workspaceId, input);
      const call = await sameOwner(before);
      const id = await runDesensitizationFileTransfer((control) =>
        previews.uploadPreviewSource(call, file, control),
      );
      return { id, name: file.fileName };
    },
  };
}
