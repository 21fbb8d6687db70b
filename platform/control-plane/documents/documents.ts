import { readFile } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { documentOperations } from "@corvane/client-sdk/controlPlane/operations/documents.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { FilePreviewResponse } from "@corvane/client-sdk/files/previewGrant.ts";
import {
  isSafePreviewMediaType,
  isWorkbenchTextPreviewMediaType,
  mediaTypeEssence,
} from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { convertLegacyOfficeDocument, officeExtension } from "@corvane/office/convertToPdf.ts";
import { taskTokenOperations } from "../executions/services.ts";
import { contentPath } from "../files/contentStore.ts";
import { contentGrant, findFile, requireReadableFile } from "../files/fileStore.ts";
import { ApiError, controlPlaneModule, StreamedResponse, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import { createRenditions, isWorkbook } from "./renditions.ts";
import { documentRenditions, documentSources, officePreviews, type ViewedDocument } from "./services.ts";
import { extractFileText } from "./text/fileText.ts";
import { createWords } from "./text/words.ts";
import { viewerRoutes, viewerUri } from "./viewer.ts";

/** A client that receives "pending" converts the file a second time by itself, so a short wait is cheaper. */
const CONVERSION_WAIT_MS = 10_000;
const DIRECT_KINDS = ["IMAGE", "PDF", "AUDIO", "VIDEO", "HTML_SANDBOX"] as const;

const storedDocument = (plane: ControlPlane, file: FileRecord): ViewedDocument => ({
  ...file,
  // A desktop reads workbooks by itself, and asks for a preview only to see their pages.
  isPrinted: file.ownerType === "PREVIEW" && officeExtension(file.mediaType) === ".xlsx",
  read: () => readFile(contentPath(plane, file.id)),
});

async function officePreviewOf(
  plane: ControlPlane,
  document: ViewedDocument,
): Promise<FilePreviewResponse | undefined> {
  const { id, mediaType } = document;
  if (!officeExtension(mediaType)) return undefined;
  const rendition = await Promise.race([
    plane.service(documentRenditions)(document),
    delay(CONVERSION_WAIT_MS, "pending", { ref: false }),
  ]);
  if (rendition === "pending") return { status: "PENDING" };
  const kind = isWorkbook(mediaType) ? "SPREADSHEET" : "OFFICE";
  return rendition ? { status: "READY", kind, mediaType, viewerUri: viewerUri(plane, id) } : undefined;
}

async function previewOf(plane: ControlPlane, file: FileRecord): Promise<FilePreviewResponse> {
  const office = await officePreviewOf(plane, storedDocument(plane, file));
  if (office) return office;
  const { mediaType } = file;
  const kind =
    DIRECT_KINDS.find((each) => isSafePreviewMediaType(each, mediaType)) ??
    (isWorkbenchTextPreviewMediaType(mediaType) ? "TEXT" : "DOWNLOAD");
  return { status: "READY", kind, mediaType, ...contentGrant(plane, file) };
}

export const documents = controlPlaneModule({
  name: "documents",
  operations: { ...documentOperations, convertOfficeFile: directOperations.convertOfficeFile },
  migrations: { "create-words": createWords },
  provides: [
    provide(documentRenditions, createRenditions),
    provide(officePreviews, (plane) => (document) => officePreviewOf(plane, document)),
    provide(documentSources, (plane) => (id) => {
      const file = findFile(plane, id);
      return file && storedDocument(plane, file);
    }),
    provide(taskTokenOperations, () => [documentOperations.authorizeTaskDocumentPagesV1]),
  ],
  rawRoutes: (plane) => viewerRoutes(plane, (file) => plane.service(documentRenditions)(file)),
  handlers: (plane) => ({
    getFilePreviewV1: (caller, _tenantId, _workspaceId, fileId) =>
      previewOf(plane, requireReadableFile(plane, caller, fileId)),

    async getFileTextV1(caller, _tenantId, _workspaceId, fileId) {
      const result = await extractFileText(plane, requireReadableFile(plane, caller, fileId), caller.signal);
      return { text: "text" in result ? result.text : null };
    },

    async convertOfficeFile(_caller, _tenantId, _workspaceId, mediaType, accept, bytes) {
      const extension = officeExtension(mediaType) ?? "";
      if (![".doc", ".xls", ".ppt"].includes(extension)) throw new ApiError(415, "FILE_MEDIA_TYPE_DENIED");
      if (officeExtension(accept) !== `${extension}x`)
        throw new ApiError(406, "OFFICE_CONVERSION_TARGET_INVALID");
      const converted = await convertLegacyOfficeDocument({ bytes, mediaType });
      if (!converted) throw new ApiError(422, "OFFICE_CONVERSION_FAILED");
      return new StreamedResponse(200, { "Content-Type": mediaTypeEssence(accept) }, [converted]);
    },

    authorizeTaskDocumentPagesV1: ({ tenantId, workspaceId, sessionId, onlyWorkspaceId }) => {
      // Of the tokens that get here, only a task's is bound to a workspace; its session is the attempt.
      if (onlyWorkspaceId === undefined) throw new ApiError(403, "TASK_TOKEN_REQUIRED");
      return { tenantId, workspaceId, attemptId: sessionId };
    },
  }),
});
