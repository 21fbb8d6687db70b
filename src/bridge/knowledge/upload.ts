import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import { bridgeExtension } from "../extension.ts";

/** A larger file of any other kind would only be rejected after it had been read and copied. */
const MAX_DOCUMENT_BYTES = 200 * 1024 * 1024;

export const knowledgeUploadBridge = bridgeExtension("knowledgeCenter", ({ frame: { invoke }, files }) => ({
  /** Audio and video travel as a path that the host reads from disk, everything else as bytes. */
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
    if (maximum === undefined) {
      const bytes = new Uint8Array(await file.arrayBuffer());
      return invoke("knowledgeCenter:upload", { ...target, bytes, ...privacy });
    }
    const sourcePath = await files.resolveFilePath(file);
    if (!sourcePath) throw new Error("sourceUnavailable");
    return invoke("knowledgeCenter:upload", { ...target, sourcePath, ...privacy });
  },
}));
