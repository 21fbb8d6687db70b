import { KNOWLEDGE_FILE_TYPES, KNOWLEDGE_MEDIA_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import {
  KNOWLEDGE_PREVIEW_MAX_FILE_BYTES,
  KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
} from "@corvane/client-sdk/agents/limits.ts";
import type { UploadRequest } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isDesensitizationEnvironmentError } from "@corvane/client-sdk/desensitization/errors.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { fileToBase64 } from "../../components/files/fileToBase64.ts";
import type { AgentsApi } from "../api.ts";

const MAX_DISPLAY_NAME_LENGTH = 255;

export function knowledgeMediaType({ name, type }: Pick<File, "name" | "type">): string | undefined {
  const extension = /\.([^.]+)$/.exec(name.toLowerCase())?.[1] ?? "";
  return (
    KNOWLEDGE_FILE_TYPES.get(extension) ?? KNOWLEDGE_MEDIA_TYPES.find((each) => each === type.toLowerCase())
  );
}

/** A file from a folder keeps its path, which can never climb out of that folder. */
export function knowledgeDisplayName({ name }: Pick<File, "name">, requestedPath = ""): string {
  const segments = requestedPath
    .split(/[\\/]/)
    .map((segment) => segment.trim())
    .filter((segment) => !["", ".", ".."].includes(segment));
  return (segments.join("/") || name).slice(0, MAX_DISPLAY_NAME_LENGTH);
}

/** Refuses a file by its size and type, before any of it is read. */
function describeFile(file: File, displayName: string, maxBytes: number, sizeCode: string) {
  if (file.size < 1 || file.size > maxBytes) throw new Error(sizeCode);
  const mediaType = knowledgeMediaType(file);
  if (!mediaType) throw new Error("KNOWLEDGE_SOURCE_TYPE_NOT_ALLOWED");
  return {
    fileName: file.name,
    mediaType,
    displayName: displayName.trim() || knowledgeDisplayName(file, file.webkitRelativePath),
  };
}

export async function previewKnowledgeFile(api: AgentsApi, employeeId: string, file: File) {
  const description = describeFile(
    file,
    "",
    KNOWLEDGE_PREVIEW_MAX_FILE_BYTES,
    "KNOWLEDGE_PREVIEW_SIZE_INVALID",
  );
  return api.previewKnowledgeSource(employeeId, { ...description, content: await fileToBase64(file) });
}

const unreadable = () => new Error("KNOWLEDGE_SOURCE_FILE_PATH_CHANGED");

async function sha256Of(file: File): Promise<string> {
  const bytes = await file.arrayBuffer().catch(() => Promise.reject(unreadable()));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", new Uint8Array(bytes)));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** Such a failure concerns one file, of which nothing has left this computer. */
const isRedactionRefusal = (error: unknown) =>
  (failureCode(error)?.startsWith("DESENSITIZATION_") ?? false) && !isDesensitizationEnvironmentError(error);

interface KnowledgeUpload {
  readonly employeeId: string;
  readonly files: readonly File[];
  /** Counts only for a single file. */
  readonly displayName: string;
  readonly access: KnowledgeSourceAccess;
  readonly signal?: AbortSignal;
  readonly onUploaded: (file: File) => void;
}

/**
 * Authorizes the files together and sends them one by one. A file that can't be read or redacted is skipped and
 * its failure thrown at the end; any other failure ends the batch, since that file may or may not have arrived.
 */
export async function uploadEmployeeKnowledgeFiles(
  api: Pick<AgentsApi, "authorizeKnowledgeUploadBatch" | "uploadKnowledgeSource">,
  { employeeId, files, displayName, access, signal, onUploaded }: KnowledgeUpload,
): Promise<void> {
  const items = files.map((file) => ({
    file,
    ...describeFile(
      file,
      files.length === 1 ? displayName : "",
      KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
      "KNOWLEDGE_SOURCE_FILE_TOO_LARGE",
    ),
  }));
  const manifest: UploadRequest[] = [];
  for (const { file, fileName, mediaType } of items)
    manifest.push({ fileName, mediaType, length: file.size, sha256: await sha256Of(file) });
  const grants = await api.authorizeKnowledgeUploadBatch(employeeId, manifest);
  let skipped: unknown;
  for (const [index, { file, ...description }] of items.entries()) {
    if (signal?.aborted) break;
    const content = await fileToBase64(file).catch(() => undefined);
    if (content === undefined) {
      skipped ??= unreadable();
      continue;
    }
    const authorization = grants[index];
    try {
      await api.uploadKnowledgeSource(employeeId, {
        ...description,
        content,
        access,
        ...(authorization && { authorization }),
      });
      onUploaded(file);
    } catch (error) {
      if (!isRedactionRefusal(error)) throw error;
      skipped ??= error;
    }
  }
  if (skipped !== undefined) throw skipped;
}
