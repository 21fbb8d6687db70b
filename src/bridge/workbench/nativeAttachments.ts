import { bridgeExtension } from "../extension.ts";

export const nativeAttachmentsBridge = bridgeExtension("workbench", ({ frame, files }) => ({
  sourcePath: files.filePath,
  /** Stages an attachment by its native path, so that its bytes never cross; null when it has no path. */
  stageNativeAttachment: async (
    scope: { readonly workspaceId: string } & Readonly<Record<string, unknown>>,
    file: File,
    batchId?: string,
    relativePath?: string,
  ): Promise<unknown> => {
    const sourcePath = await files.resolveFilePath(file);
    if (!sourcePath) return null;
    const { name, size } = file;
    const source = { sourcePath, name, size, ...(relativePath ? { relativePath } : {}) };
    return frame.invokeFile("workbench:stage-native-attachment", { ...scope, file: source }, batchId);
  },
}));
