import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import { bridgeExtension } from "../extension.ts";

/** A larger file of any other kind would only be rejected after it had been read and copied. */
const MAX_DOCUMENT_BYTES = 200 * 1024 * 1024;

export const knowledgeUploadBridge = bridgeExtension("knowledgeCenter", ({ frame: { invoke }, files }) => ({
  /**
   * Audio and video travel as a path that the host reads from disk. Everything else does as bytes, and so do recordings
   * and films that are no files of this computer, such as attachments.
   */
  uploadFile: async (
    workspaceId: string,
    libraryId: string,
    maintenance: unknown,
    file: File,
    privacy?: Readonly<Record<string, unknown>>,
  ): Promise<unknown> => {
    const maximum = knowledgeMediaMaximumBytes(file.name);
    if (file.size > (maximum ?? MAX_DOCUMENT_BYTES)) throw new Error("uploadSizeError");
    const target = { workspaceId, libraryId, maintenance, filename: file.name };
    const sourcePath = maximum === undefined ? "" : await files.resolveFilePath(file);
    if (sourcePath) return invoke("knowledgeCenter:upload", { ...target, sourcePath, ...privacy });
    if (file.size > MAX_DOCUMENT_BYTES) throw new Error("uploadSizeError");
    const bytes = new Uint8Array(await file.arrayBuffer());
    return invoke("knowledgeCenter:upload", { ...target, bytes, ...privacy });
  },
}));
