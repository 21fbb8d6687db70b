import type {
  DesensitizationFile,
  FileBatchPurpose,
  FileOperationPurpose,
} from "@corvane/client-sdk/desensitization/types.ts";
import type { FileTransferControl } from "../files/transferDeadline.ts";

/**
 * What the gateway requires of the redaction service; a host may install only part of it. `enabled` is the
 * caller's demand: true requires redaction, false declines it, undefined follows the context's policy.
 */
export interface DesensitizationPreparationPort {
  prepare(
    workspaceId: string | undefined,
    input: DesensitizationFile,
    enabled?: boolean,
  ): Promise<DesensitizationFile>;
  prepareBatch?(
    workspaceId: string | undefined,
    inputs: readonly DesensitizationFile[],
    enabled?: boolean,
  ): Promise<readonly DesensitizationFile[]>;
  runFileOperation?<Result>(purpose: FileOperationPurpose, operation: () => Promise<Result>): Promise<Result>;
  runFileTransfer?<Result>(
    operation: (control: FileTransferControl) => Promise<Result>,
    timeoutMs?: number,
  ): Promise<Result>;
  runInFileBatch?<Result>(
    workspaceId: string,
    batchId: string,
    purpose: FileBatchPurpose,
    operation: () => Promise<Result>,
  ): Promise<Result>;
  contextKey?(): Promise<string | undefined>;
  requiresOriginals?(workspaceId: string | undefined, enabled?: boolean): Promise<boolean | undefined>;
}
