import { AsyncLocalStorage } from "node:async_hooks";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { withFileTransferDeadline, type FileTransferControl } from "../files/transferDeadline.ts";
import { unavailable } from "../requestRows.ts";
import type { DesensitizationPreparationPort } from "./port.ts";
import { fileBatchChannels, fileOperations } from "./purposes.ts";

/** Every file that leaves this computer passes these functions. The policy is the installed port's. */

/** Whose files a request handles: a session's, a draft's or a task's. */
const CONTEXT_ID = /^(?:session|draft|task):[A-Za-z0-9_-]{1,80}$/;

const REVIEW_WARNING = /unverified|skipped|disabled|low-confidence|review-needed/;

const contexts = new AsyncLocalStorage<string>();

/** From a scanned development package to all of its files, so that sending it scans them again. */
const developmentSources = new WeakMap<DesensitizationFile, readonly DesensitizationFile[]>();

let port: DesensitizationPreparationPort | undefined;

/** Start-up calls it once, before the first request. */
export function configureDesensitizationPreparation(preparation: DesensitizationPreparationPort): void {
  port = preparation;
}

export const currentDesensitizationContext = (): string | undefined => contexts.getStore();

const inContext = <Result>(contextId: string | undefined, call: () => Result): Result =>
  contextId === undefined ? call() : contexts.run(contextId, call);

/** Runs one request, with its context id bound to everything that it calls. */
export async function invokeDesensitizationOperation<Result>(
  channel: string,
  operation: () => Promise<Result>,
  payload: unknown,
): Promise<Result> {
  const contextId = isRecord(payload) ? payload["desensitizationContextId"] : undefined;
  if (contextId !== undefined && !(typeof contextId === "string" && CONTEXT_ID.test(contextId))) {
    throw new Error("DESENSITIZATION_INPUT_INVALID");
  }
  const purpose = fileOperations.get(channel);
  return inContext(contextId, () =>
    purpose && port?.runFileOperation ? port.runFileOperation(purpose, operation) : operation(),
  );
}

/** Runs a page's file request inside the batch that the page has opened. */
export async function invokeDesensitizationFileBatch<Result>(
  workspaceId: string,
  batchId: string,
  channel: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const purpose = fileBatchChannels.get(channel);
  if (!purpose || !port?.runInFileBatch) return unavailable();
  return port.runInFileBatch(workspaceId, batchId, purpose, operation);
}

/** Returns the file to send: a redacted copy, or `input` itself. */
export async function prepareDesensitizationFile(
  workspaceId: string | undefined,
  input: DesensitizationFile,
  enabled?: boolean,
  contextId?: string,
): Promise<DesensitizationFile> {
  const sources = developmentSources.get(input);
  if (sources) return prepareDevelopmentSourceFiles(workspaceId, contextId, sources);
  const service = port;
  if (service) return inContext(contextId, () => service.prepare(workspaceId, input, enabled));
  if (enabled) throw new Error("DESENSITIZATION_NATIVE_REQUIRED");
  return input;
}

/** Prepares files that leave together; the caller uploads exactly what is returned, in the same order. */
export async function prepareDesensitizationFiles(
  workspaceId: string | undefined,
  inputs: readonly DesensitizationFile[],
  enabled?: boolean,
): Promise<readonly DesensitizationFile[]> {
  const service = port;
  if (inputs.length === 0) return inputs;
  if (service?.prepareBatch) return service.prepareBatch(workspaceId, inputs, enabled);
  if (service) return Promise.all(inputs.map((input) => service.prepare(workspaceId, input, enabled)));
  if (enabled) throw new Error("DESENSITIZATION_NATIVE_REQUIRED");
  return inputs;
}

/** Scans a source package (the first input) with its decoded contents, and returns it only if unchanged. */
export async function prepareDevelopmentSourceFiles(
  workspaceId: string | undefined,
  contextId: string | undefined,
  inputs: readonly DesensitizationFile[],
): Promise<DesensitizationFile> {
  const prepareBatch = port?.prepareBatch?.bind(port);
  if (!prepareBatch || !contextId || !workspaceId || inputs.length < 2) {
    throw new Error("DESENSITIZATION_SERVICE_UNAVAILABLE");
  }
  const digestOf = (bytes: Uint8Array) => nextTurn().then(() => digestParts(bytes));
  const digests: string[] = [];
  for (const { bytes } of inputs) digests.push(await digestOf(bytes));
  const outputs = await inContext(contextId, () => prepareBatch(workspaceId, inputs));
  const [sourcePackage] = outputs;
  if (!sourcePackage || outputs.length !== inputs.length) throw new Error("DESENSITIZATION_BATCH_INCOMPLETE");
  for (const [index, { bytes, desensitization: receipt }] of outputs.entries()) {
    // A replacement in source material belongs in the source repository.
    if ((await digestOf(bytes)) !== digests[index])
      throw new Error("WORK_DEVELOPMENT_SOURCE_REDACTION_REQUIRED");
    if (
      (receipt?.skippedCount ?? 0) > 0 ||
      receipt?.warnings.some((warning) => REVIEW_WARNING.test(warning))
    ) {
      throw new Error("WORK_DEVELOPMENT_SOURCE_SCAN_INCOMPLETE");
    }
  }
  developmentSources.set(sourcePackage, outputs);
  return sourcePackage;
}

/** Runs an upload under the current file job's cancellation and a deadline, by default the usual one. */
export const runDesensitizationFileTransfer = <Result>(
  operation: (control: FileTransferControl) => Promise<Result>,
  timeoutMs?: number,
): Promise<Result> =>
  port?.runFileTransfer
    ? port.runFileTransfer(operation, timeoutMs)
    : withFileTransferDeadline(operation, undefined, undefined, timeoutMs);

/** The key of the current identity, by which caches of unredacted files are kept apart. */
export const desensitizationContextKey = async (): Promise<string> =>
  (await port?.contextKey?.()) ?? "test-host";

/** Whether outgoing files must be processed, so that the caller has to keep the originals. */
export const desensitizationRequiresOriginals = async (
  workspaceId: string | undefined,
  enabled?: boolean,
): Promise<boolean> => (await port?.requiresOriginals?.(workspaceId, enabled)) ?? false;

/** Whether a file may be uploaded without preparation. */
export const canStreamUnmodifiedAttachment = async (workspaceId: string | undefined): Promise<boolean> =>
  !port || (await port.requiresOriginals?.(workspaceId)) === false;
