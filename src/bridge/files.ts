import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { RequestFrame } from "./requestFrame.ts";

/** The native path of a page's file, or "" for one that has none. */
export type ResolveFilePath = (file: File) => string | Promise<string>;

/** Above this size a file of any other kind would only be refused after it was read and copied. */
const MAXIMUM_DOCUMENT_BYTES = 200 * 1024 * 1024;

/** Sound and film travel as a path that the host reads from disk, everything else as bytes. */
export const knowledgeUpload =
  ({ invoke }: RequestFrame, resolveFilePath: ResolveFilePath) =>
  async (
    workspaceId: string,
    libraryId: string,
    maintenance: unknown,
    file: File,
    privacy?: Readonly<Record<string, unknown>>,
  ): Promise<unknown> => {
    const maximum = knowledgeMediaMaximumBytes(file.name);
    if (file.size > (maximum ?? MAXIMUM_DOCUMENT_BYTES)) throw new Error("uploadSizeError");
    const target = { workspaceId, libraryId, maintenance, filename: file.name };
    if (maximum === undefined) {
      const bytes = new Uint8Array(await file.arrayBuffer());
      return invoke("knowledgeCenter:upload", { ...target, bytes, ...privacy });
    }
    const sourcePath = await resolveFilePath(file);
    if (!sourcePath) throw new Error("sourceUnavailable");
    return invoke("knowledgeCenter:upload", { ...target, sourcePath, ...privacy });
  };

/** Stages an attachment by its native path, so that its bytes never cross; null when it has no path. */
export const stageNativeAttachment =
  ({ invokeFile }: RequestFrame, resolveFilePath: ResolveFilePath) =>
  async (
    scope: { readonly workspaceId: string } & Readonly<Record<string, unknown>>,
    file: File,
    batchId?: string,
    relativePath?: string,
  ): Promise<unknown> => {
    const sourcePath = await resolveFilePath(file);
    if (!sourcePath) return null;
    const { name, size } = file;
    const source = { sourcePath, name, size, ...(relativePath ? { relativePath } : {}) };
    return invokeFile("workbench:stage-native-attachment", { ...scope, file: source }, batchId);
  };
