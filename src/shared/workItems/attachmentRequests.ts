/*
 * Declares the requests for files on work items: preparing and uploading, changing and deleting,
 * comparing versions, previewing, and saving or opening. Requests that change or compare an
 * attachment name its work item, while previewing, reading its text, saving and opening need only
 * the workspace and file id. An upload may name an attachment prepared earlier.
 */
import type {
  AttachmentCompareSource,
  AttachmentPreview,
  AttachmentVersions,
  StagedAttachment,
} from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  integer,
  namedRequest,
  oneOf,
  optional,
  parsed,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { readBytes } from "../ipc/payload.ts";
import { omittable } from "./payloads.ts";

const workspace = text("workspaceId");
/**
 * Spread at the start of a request, so the order is always workspace, work item, file.
 */
const file = [workspace, text("workItemId"), text("fileId")] as const;
/**
 * Used when a reference is changed or an attachment deleted. The comparison has its own field,
 * "version", which selects what to compare.
 */
const version = integer("expectedVersion");
/**
 * Optional, since a file need not belong to a comment; editing, comparing and saving accept it
 * too.
 */
const comment = optional(text("commentId"));
/**
 * The editor and the comparison both need these, in this order, directly before the comment id in
 * the argument list.
 */
const appearance = [oneOf("locale", supportedLocales), oneOf("theme", ["light", "dark"])] as const;
/**
 * One description of a new file's content for preparing, uploading and staging. The bytes travel
 * in the payload itself, so no path is passed.
 */
const source = [
  text("fileName"),
  text("mediaType"),
  argument("bytes", (payload, key): Uint8Array => readBytes(payload, key)),
] as const;

export const workItemAttachmentRequests = requestGroup("workItems", {
  prepareAttachment: request(
    workspace,
    text("desensitizationContextId"),
    spread(...source),
  ).returns<string>(),
  uploadAttachment: request(
    workspace,
    text("workItemId"),
    spread(
      ...source,
      optional(text("preparedAttachmentId")),
      optional(text("humanRequestId")),
      optional(oneOf("purpose", ["COMMENT"])),
    ),
  ).returns<WorkItemFile>(),
  mutateAttachmentReference: request(
    ...file,
    version,
    optional(text("name")),
    comment,
    optional(text("replacementId")),
  ),
  openAttachmentEditor: request(...file, ...appearance, comment).returns<string>(),
  loadAttachmentVersions: request(...file).returns<AttachmentVersions>(),
  compareAttachmentSource: namedRequest(
    ...file,
    integer("version"),
    ...appearance,
    comment,
    optional(text("attemptId")),
  ).returns<AttachmentCompareSource>(),
  deleteAttachment: request(...file, version, optional(text("humanRequestId"))),
  stageEntryPreviewAttachment: request(workspace, spread(...source)).returns<StagedAttachment>(),
  loadAttachmentPreview: request(
    workspace,
    text("fileId"),
    optional(parsed("textRequest", recordReader(integer("offset"), omittable(text("sha256"))))),
  ).returns<AttachmentPreview>(),
  /** What agents read of it. */
  loadAttachmentText: request(workspace, text("fileId")).returns<string | null>(),
  /** False when the user cancels the dialog. */
  saveAttachment: request(workspace, text("fileId"), text("filename"), comment).returns<boolean>(),
  openHtmlAttachment: request(workspace, text("fileId"), text("filename")),
});
