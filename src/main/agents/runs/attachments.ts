/*
 * Uploads the files attached to a message and returns their file ids. Each file is checked against
 * its declared size, passed through desensitization where the workspace needs it, then authorised,
 * sent and compared with what the service stored. Uploads are remembered by account and file
 * state, so sending an unchanged file again reuses its id. A second map leads from an uploaded
 * file back to its attachment.
 */
import { openAsBlob } from "node:fs";
import { stat } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { MAX_AGENT_ATTACHMENTS } from "@corvane/client-sdk/agents/limits.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { filled, integer } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { PromptAttachment } from "../../agentRuntime/agentSession.ts";
import { canStreamUnmodifiedAttachment, prepareDesensitizationFile } from "../../desensitization/gateway.ts";
import { chatFileSteps, uploadFile } from "../../files/upload.ts";
import { requireUuid, type AgentServiceScope, type AgentsContext } from "../context.ts";

/**
 * Applies to each of the two maps separately. Entries leave in the order they were added, however
 * recently they were used.
 */
const MAX_REMEMBERED_UPLOADS = 256;

const code = (reason: string) => `DESKTOP_AGENT_TEST_ATTACHMENT_${reason}`;

function isLocalFileUrl(uri: string): boolean {
  const url = URL.parse(uri);
  return url?.protocol === "file:" && url.host + url.search + url.hash === "";
}

/**
 * Lower-cases the media type instead of refusing capitals: "Text/Plain" is uploaded, and later
 * compared, as "text/plain".
 */
const attachmentSchema = z.lazy(() =>
  z.object({
    name: filled(255),
    mediaType: filled(255).check(z.toLowerCase()),
    size: integer(1),
    uri: z.string().check(z.refine(isLocalFileUrl)),
  }),
);

/**
 * A failed look at the file gives undefined, so callers can treat a vanished file as a state and
 * not as an error.
 */
const statusOf = ({ uri }: PromptAttachment) => stat(URL.parse(uri) ?? "").catch(() => undefined);

async function openAttachment(uri: string, size: number): Promise<Blob> {
  try {
    const blob = await openAsBlob(fileURLToPath(uri));
    if (blob.size === size) return blob;
  } catch (cause) {
    throw new Error(code("UNAVAILABLE"), { cause });
  }
  // Reached when the size differs from the declared one. It stands after the `try` so that the
  // `catch` doesn't wrap it as its own cause.
  throw new Error(code("UNAVAILABLE"));
}

export function attachmentUploads({ client, scope: scopeOf, baseUrl, fetchImpl }: AgentsContext) {
  /** By account, since a file belongs to its uploader, and by its state: redaction replaces it in its place. */
  const mentionAttachmentUploads = new Map<string, Promise<string>>();
  /** The conversation's own ids of the files, by those of their uploads. */
  const originals = new Map<string, string>();
  const codes = { uriInvalid: code("UPLOAD_URI_INVALID"), uploadFailed: code("UPLOAD_FAILED") };

  async function uploadMentionAttachmentUncached(
    scope: AgentServiceScope,
    attachment: PromptAttachment,
  ): Promise<string> {
    requireUuid(attachment.id);
    const { name, mediaType, size, uri } = parse(attachmentSchema, attachment, code("INVALID"));
    const original = { fileName: name, mediaType, bytes: await openAttachment(uri, size) };
    // A file that may not go out unmodified is read into memory whole. The prepared result can
    // differ in length, so the later checks use the request's length and not the attachment's
    // size.
    const file = (await canStreamUnmodifiedAttachment(scope.workspaceId))
      ? original
      : await prepareDesensitizationFile(scope.workspaceId, {
          ...original,
          bytes: await original.bytes.bytes(),
        });
    const steps = chatFileSteps(client, scope);
    return uploadFile({ baseUrl, fetchImpl, codes }, file, {
      async authorize(request, options) {
        const grant = await steps.authorize(request, options);
        requireUuid(grant.uploadId);
        // Written as a negation so that a missing or NaN maximum, for which the comparison is
        // false, is refused as well.
        if (!(grant.maximumLength >= request.length)) throw new Error(code("TOO_LARGE"));
        return grant;
      },
      async commit(grant, request, options) {
        const stored = await steps.commit(grant, request, options);
        // The stored file must belong to this user and match the request in length, hash, name and
        // type before its id is used.
        const isOwn = stored.ownerType === "ACTOR" && stored.ownerId === scope.actorId;
        const isSame = stored.length === request.length && stored.sha256.toLowerCase() === request.sha256;
        const isNamed = stored.fileName === request.fileName.trim() && stored.mediaType === request.mediaType;
        if (!isOwn || !isSame || !isNamed) throw new Error(code("COMMIT_INVALID"));
        return stored.id;
      },
    });
  }

  async function uploadMentionAttachment(
    scope: AgentServiceScope,
    attachment: PromptAttachment,
  ): Promise<string> {
    const { id, uri } = attachment;
    // The modification time makes a changed file a new upload. A file whose status can't be read
    // counts as 0 here and fails when it is opened.
    const changedAt = (await statusOf(attachment))?.mtimeMs ?? 0;
    const key = JSON.stringify([scope.actorId, scope.workspaceId, id, uri, changedAt]);
    const known = mentionAttachmentUploads.get(key);
    if (known) return known;
    const started = uploadMentionAttachmentUncached(scope, attachment);
    // The promise is stored, not its result, so simultaneous calls share one upload. The 257th
    // entry pushes out the oldest.
    mentionAttachmentUploads.set(key, started);
    const [oldest = key] = mentionAttachmentUploads.keys();
    if (mentionAttachmentUploads.size > MAX_REMEMBERED_UPLOADS) mentionAttachmentUploads.delete(oldest);
    // A failed upload is forgotten so that it can be retried. By then the key may have been
    // evicted and taken by a newer upload, hence the comparison. The caller still gets the
    // rejection through `started`.
    started.catch(
      () => mentionAttachmentUploads.get(key) === started && mentionAttachmentUploads.delete(key),
    );
    return started;
  }

  /** What a program goes on writing, such as a log, can't be read to its end. */
  async function uploadLatest(scope: AgentServiceScope, attachment: PromptAttachment): Promise<string> {
    const { asSent } = attachment;
    if (!asSent) return uploadMentionAttachment(scope, attachment);
    const before = await statusOf(attachment);
    // The current size replaces the recorded one because `openAttachment` demands an exact match:
    // a log recorded at 100 bytes and now at 140 would be refused otherwise.
    const { size } = before ?? attachment;
    return uploadMentionAttachment(scope, { ...attachment, size }).catch(async (failure: unknown) => {
      const after = await statusOf(attachment);
      // An unchanged file failed for some other reason, so the failure stands. If it changed or
      // vanished meanwhile, the copy in `asSent` goes up instead.
      if (after && after.mtimeMs === before?.mtimeMs) throw failure;
      return uploadMentionAttachment(scope, asSent);
    });
  }

  return {
    /** The file ids, in order. The workbench has checked that the files lie in an authorised folder. */
    async uploadWorkbenchAttachments(
      workspaceId: string,
      attachments: readonly PromptAttachment[],
    ): Promise<string[]> {
      if (attachments.length === 0) return [];
      // Two attachments with one id give a set of size 1, which is less than 2, so the whole call
      // is refused before anything is uploaded.
      const { size } = new Set(attachments.map(({ id }) => id));
      if (size < attachments.length || size > MAX_AGENT_ATTACHMENTS) throw new Error(code("INVALID"));
      const scope = await scopeOf(workspaceId);
      const fileIds: string[] = [];
      // Parallel uploads of one workspace conflict in the file service.
      for (const attachment of attachments) {
        const fileId = await uploadLatest(scope, attachment);
        originals.set(fileId, attachment.id);
        const [oldest = fileId] = originals.keys();
        if (originals.size > MAX_REMEMBERED_UPLOADS) originals.delete(oldest);
        fileIds.push(fileId);
      }
      return fileIds;
    },

    // Undefined for an unknown file, and for one that 256 later ones have pushed out.
    originalOf: (fileId: string): string | undefined => originals.get(fileId),
  };
}
