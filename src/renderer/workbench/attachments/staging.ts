import { isWorkbenchAttachmentRelativePath } from "@corvane/client-sdk/files/attachmentFiles.ts";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import {
  uploadFilesWithRecovery,
  type FileBatchLifecycle,
} from "@corvane/client-sdk/files/uploadRecovery.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { StagedWorkbenchAttachment, WorkbenchByteFile } from "../../../shared/workbench/files.ts";

/** The file's place in the folder that was picked. One whose path no Windows disk could hold goes without. */
export const relativePathOf = ({ name, webkitRelativePath }: File): string | undefined =>
  isWorkbenchAttachmentRelativePath(webkitRelativePath, name) ? webkitRelativePath : undefined;

type Staged = readonly StagedWorkbenchAttachment[];

export const canStageDesktopWorkbenchImagesDirectly = (
  files: readonly Pick<File, "name">[],
  desensitizationEnabled: boolean | undefined,
): boolean =>
  desensitizationEnabled === false &&
  files.length > 0 &&
  files.every(({ name }) => /\.(avif|bmp|gif|jpe?g|png|webp)$/i.test(name));

/** One file at a time, so that a whole folder is never in memory; the host copies those that have a path. */
export async function stageDesktopWorkbenchAttachments(
  files: readonly File[],
  sourcePath: (file: File) => string,
  stage: (files: readonly WorkbenchByteFile[], batchId?: string) => Promise<Staged>,
  batch?: FileBatchLifecycle,
  stageNative?: (file: File, batchId?: string) => Promise<Staged | null>,
): Promise<Staged> {
  const readFile = async (file: File) =>
    present({
      name: file.name,
      relativePath: relativePathOf(file),
      mediaType: file.type || UNKNOWN_MEDIA_TYPE,
      bytes: new Uint8Array(await file.arrayBuffer()),
      sourcePath: sourcePath(file) || undefined,
    });
  const outcome = await uploadFilesWithRecovery(
    files,
    async (file, batchId) => (await stageNative?.(file, batchId)) ?? stage([await readFile(file)], batchId),
    batch,
  );
  if (!outcome.completed) throw outcome.error;
  return outcome.uploaded.flat();
}
