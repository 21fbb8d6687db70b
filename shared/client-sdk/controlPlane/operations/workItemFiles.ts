/*
 * Declares the calls on the files of a work item: authorizing an upload, changing a file's
 * reference, listing its versions, opening it in an office editor, and getting a source to compare
 * or a text preview. Most routes hang below the item and list its scope first, then the file.
 */
import * as z from "zod/mini";
import { isBareFileName } from "../../files/paths.ts";
import type { TextPreviewChunk } from "../../files/textPreview.ts";
import { count, line, uuid } from "../../validation/schemas.ts";
import type { AttachmentCompareSource, AttachmentVersions } from "../../workItems/attachments.ts";
import { body, operation } from "../operation.ts";
import { uploadRequestFields, type UploadGrant } from "./files.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * The upload authorization appends ":authorize" to the collection itself, since no file id exists
 * in that route.
 */
const FILES = `${WORKSPACE}/work-items/{workItemId}/files` as const;
const item = ["tenantId", "workspaceId", "workItemId"] as const;
/**
 * Extends the scope by the file's id, which keeps the names in the order of the placeholders.
 */
const file = [...item, "fileId"] as const;

/**
 * Shared by the editor and the comparison, which adds a required version and an optional
 * attemptId.
 */
const frameFields = () => ({ locale: z.string(), theme: z.string(), commentId: z.optional(uuid) });

/**
 * Only expectedVersion is required, so one call can rename, replace or do both. A name has to pass
 * isBareFileName as well as the limit of 255.
 */
const mutationSchema = z.lazy(() =>
  z.object({
    expectedVersion: count,
    name: z.optional(line(255).check(z.refine(isBareFileName))),
    commentId: z.optional(uuid),
    replacementId: z.optional(uuid),
  }),
);

export type AttachmentMutation = z.infer<typeof mutationSchema>;

/**
 * The text preview is addressed by workspace and file alone, so it lists no workItemId and cannot
 * spread the shared names.
 */
export const workItemFileOperations = {
  authorizeWorkItemFileUploadV1: operation(
    `POST ${FILES}:authorize`,
    ...item,
    body(z.lazy(() => z.object({ ...uploadRequestFields(), purpose: z.optional(z.literal("COMMENT")) }))),
  ).returns<UploadGrant>(),
  /** A replacement takes the file's place in the item, and the file becomes its previous version. */
  mutateTaskAttachmentReferenceV1: operation(`PATCH ${FILES}/{fileId}`, ...file, body(mutationSchema)),
  listTaskAttachmentVersionsV1: operation(
    `GET ${FILES}/{fileId}/versions`,
    ...file,
  ).returns<AttachmentVersions>(),
  taskAttachmentOfficeEditorV1: operation(
    `POST ${FILES}/{fileId}/office-editor`,
    ...file,
    body(z.lazy(() => z.object(frameFields()))),
  ).returns<{ readonly frameUrl: string }>(),
  taskAttachmentCompareSourceV1: operation(
    `POST ${FILES}/{fileId}/compare-source`,
    ...file,
    body(z.lazy(() => z.object({ ...frameFields(), version: count, attemptId: z.optional(uuid) }))),
  )
    .role("VIEWER")
    .returns<AttachmentCompareSource>(),
  getFileTextPreviewV1: operation(
    `GET ${WORKSPACE}/files/{fileId}/text-preview`,
    "tenantId",
    "workspaceId",
    "fileId",
    "offset",
    "sha256",
  ).returns<TextPreviewChunk>(),
};
