/*
 * Copies images, uploaded attachments and orchestration results into hidden folders below host.cwd
 * and returns paths relative to it. Images and attachments come from an attempt's workspace on
 * disk: delegatedWorkspaceRoot settles the folder, findSource checks the file and copyOnce copies
 * it. Orchestration files are loaded as bytes and written directly. The helpers throw to skip a
 * file and the exported functions catch that, so callers see a missing path; only an abort gets
 * out of keepOrchestrationFiles. Destinations are derived from ids and file data, so a repeated
 * call comes back to the copy it made before.
 */
import { randomUUID } from "node:crypto";
import { constants, copyFile, lstat, realpath, rm } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isMediaType } from "@corvane/client-sdk/files/paths.ts";
import { isCount, isRecord, isString, isUuidShaped, present } from "@corvane/client-sdk/validation/values.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { DELEGATED_PREVIEW_OUTPUT_FIELD } from "@corvane/client-sdk/toolCalls/paths.ts";
import { readExecutionToolImagePaths } from "@corvane/client-sdk/workItems/toolImages.ts";
import { executionFoldersRoot } from "@corvane/node/executionFolders.ts";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { AcpResourceLink } from "../../../main/agentRuntime/sessionUpdate.ts";
import type { OrchestrationResultFile } from "../../../main/agents/employees/collaboration.ts";
import { createFileAtomically } from "../../files/atomicWrite.ts";
import { isInside, relativeSlashPath } from "../../files/containment.ts";
import { sha256, sha256Bytes } from "../../files/digests.ts";
import { createHiddenFolder } from "../../workbench/files/hiddenArea.ts";
import { HIDDEN_AREA, requireWorkbenchAttachmentName } from "../../workbench/files/places.ts";

/**
 * Pages show only files of the conversation's folder, so what a formal run made is copied there. The paths
 * come from a tool's text: whatever lies outside the attempt's own folder is skipped, as is every failure.
 */

const MAX_IMAGES_PER_CALL = 12;
/**
 * This limit and the next are inclusive: a file of exactly 26,214,400 bytes is still mirrored.
 */
const MAX_DELEGATED_TOOL_IMAGE_BYTES = 25 * 1024 * 1024;
const MAX_DELEGATED_ATTACHMENT_BYTES = 32 * 1024 * 1024;
/** As many as an answer brings. */
const MAX_ORCHESTRATION_FILES = 99;
/**
 * Tested on the resolved file, so a link named a.png that leads to an SVG in the workspace doesn't
 * pass.
 */
const DELEGATED_RASTER_IMAGE_PATTERN = /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i;
const DELEGATED_ATTACHMENT_URI_PATTERN = /attachment:\/\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/i;
/**
 * Must match the upload tool's text exactly; with other wording, no delivery is recognised.
 */
const UPLOAD_CONFIRMATION = "任务附件已上传：";
const PREVIEW_AREA = "delegated-previews";
const DELIVERY_AREA = "delegated-deliveries";

/**
 * cwd is the conversation's folder, where the copies go; delegatedWorkspacesRoot holds the
 * attempts they are taken from.
 */
export interface MirrorHost {
  readonly cwd: string;
  readonly delegatedWorkspacesRoot?: string;
}

export interface DelegatedDelivery {
  readonly attachmentId: string;
  /** In the conversation's folder. */
  readonly path: string;
  readonly resource: AcpResourceLink;
}

const SKIPPED = "WORKBENCH_DELEGATED_FILE_SKIPPED";
const skip = (): never => {
  throw new Error(SKIPPED);
};

/** A link at the level of the attempt, its generation or its folder could lead into another task. */
async function delegatedWorkspaceRoot(host: MirrorHost, attemptId: string, fencingToken: number | undefined) {
  const isGeneration = fencingToken === undefined || (isCount(fencingToken) && fencingToken >= 1);
  // The UUID shape keeps separators and ".." out of the path that is built from the id.
  if (!isUuidShaped(attemptId) || !isGeneration) skip();
  const root = host.delegatedWorkspacesRoot?.trim() || executionFoldersRoot(process.env);
  // Token 3 gives <attempt>/3/workspace. Without a token the empty part is dropped by join, which
  // gives <attempt>/workspace. The root is resolved first, so links above it are allowed and only
  // those below it make the comparison fail.
  const candidate = path.join(await realpath(root), attemptId, String(fencingToken ?? ""), "workspace");
  return path.relative(candidate, await realpath(candidate)) === "" ? candidate : skip();
}

async function findSource(sourceRoot: string, requested: string, maxBytes: number) {
  // An absolute path replaces the root here, and ".." may leave it; the containment check below
  // decides about both.
  const wanted = path.resolve(sourceRoot, requested);
  // Has to come before realpath, which would already access the other computer.
  if (isOnOtherComputer(sourceRoot, wanted)) skip();
  // Links are followed first, so that containment, type and size are judged on the file that would
  // be copied.
  const file = await realpath(wanted);
  const stats = await lstat(file);
  return isInside(sourceRoot, file) && stats.isFile() && stats.size <= maxBytes ? { file, stats } : skip();
}

/** Keeps a copy that exists; a new one appears whole or not at all. Returns its size. */
async function copyOnce(source: string, destination: string): Promise<number> {
  // lstat doesn't follow a link, so even a dangling one at the destination counts as existing.
  // Nothing is copied over it, and the check at the end skips it because it is no regular file.
  if (!(await lstat(destination).catch(() => undefined))) {
    // In the destination's own folder, so that the move stays within one file system; the random
    // name keeps simultaneous copies apart.
    const temporary = path.join(path.dirname(destination), `${randomUUID()}.tmp`);
    try {
      // COPYFILE_FICLONE shares the data where the file system can and makes an ordinary copy
      // where it can't.
      await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      await moveWhenFree(temporary, destination);
    } finally {
      // After a successful move there is nothing left to remove, which force accepts silently.
      await rm(temporary, { force: true });
    }
  }
  const copy = await lstat(destination);
  return copy.isFile() ? copy.size : skip();
}

async function mirrorImages(
  host: MirrorHost,
  attemptId: string,
  images: readonly string[],
  fencingToken?: number,
) {
  const sourceRoot = await delegatedWorkspaceRoot(host, attemptId, fencingToken);
  const parentRoot = await realpath(host.cwd);
  async function mirror(image: string): Promise<string> {
    const { file, stats } = await findSource(sourceRoot, image, MAX_DELEGATED_TOOL_IMAGE_BYTES);
    if (!DELEGATED_RASTER_IMAGE_PATTERN.test(file)) skip();
    // A source that changes gets another fingerprint and so a new copy, while the old one stays
    // for messages that show it. The separator can't occur in a path, so the parts can't run into
    // each other.
    const identity = [path.relative(sourceRoot, file), stats.size, stats.mtimeMs].join("\0");
    const fingerprint = sha256Bytes(identity).slice(0, 12);
    const area = await createHiddenFolder(parentRoot, [PREVIEW_AREA, attemptId], SKIPPED);
    const destination = path.join(area, `${fingerprint}-${path.basename(file)}`);
    await copyOnce(file, destination);
    return relativeSlashPath(parentRoot, destination);
  }
  const mirrored = new Set<string>();
  for (const image of images) {
    // Counts distinct copies, not attempts: skipped and repeated images use up none of the twelve
    // places.
    if (mirrored.size === MAX_IMAGES_PER_CALL) break;
    const copy = await mirror(image).catch(() => undefined);
    if (copy !== undefined) mirrored.add(copy);
  }
  return [...mirrored];
}

/**
 * Recognises a tool call that has been through here already, so that its copies aren't taken for
 * new images.
 */
function isMirrored(output: unknown): boolean {
  const paths = isRecord(output) ? output[DELEGATED_PREVIEW_OUTPUT_FIELD] : undefined;
  return (
    Array.isArray(paths) &&
    paths.some((each) => isString(each) && each.startsWith(`${HIDDEN_AREA}/${PREVIEW_AREA}/`))
  );
}

export async function mirrorDelegatedToolImagePreviews(
  host: MirrorHost,
  attemptId: string,
  toolCall: AcpToolCall,
  fencingToken?: number,
): Promise<AcpToolCall> {
  const { status, input, output, content } = toolCall;
  const images = readExecutionToolImagePaths(input, output, content);
  if (status !== "completed" || isMirrored(output) || images.length === 0) return toolCall;
  const copies = await mirrorImages(host, attemptId, images, fencingToken).catch(() => []);
  if (copies.length === 0) return toolCall;
  // The paths need an object to sit in: the output "done" becomes { text: "done" } plus the paths,
  // and a list goes under result. An object keeps its own fields.
  const fields = isRecord(output)
    ? output
    : present(isString(output) ? { text: output } : { result: output });
  return { ...toolCall, output: { ...fields, [DELEGATED_PREVIEW_OUTPUT_FIELD]: copies } };
}

/**
 * Only a name that isn't a string falls back to the source's; a given one that is no bare name
 * throws, and the delivery is dropped.
 */
const delegatedDeliveryFileName = (given: unknown, source: string): string =>
  requireWorkbenchAttachmentName(isString(given) ? given : path.basename(source));

export async function mirrorDelegatedAttachmentDelivery(
  host: MirrorHost,
  attemptId: string,
  { name: toolName, status, input }: AcpToolCall,
  resultText: string,
  fencingToken?: number,
): Promise<DelegatedDelivery | undefined> {
  const isUpload = status === "completed" && toolName?.toLowerCase() === "attachment_upload";
  const attachmentId = DELEGATED_ATTACHMENT_URI_PATTERN.exec(resultText)?.[1]?.toLowerCase();
  const { path: requested, fileName, mediaType: declared } = isRecord(input) ? input : {};
  // The tool's name alone isn't enough: the text must confirm the upload and carry the
  // attachment's id, and the input must say which file it was.
  if (!isUpload || !resultText.includes(UPLOAD_CONFIRMATION) || !attachmentId || !isString(requested))
    return undefined;
  try {
    const sourceRoot = await delegatedWorkspaceRoot(host, attemptId, fencingToken);
    const { file, stats } = await findSource(sourceRoot, requested.trim(), MAX_DELEGATED_ATTACHMENT_BYTES);
    if (stats.size === 0) return undefined;
    const name = delegatedDeliveryFileName(fileName, file);
    const given = isString(declared) ? declared.trim().toLowerCase() : undefined;
    // A declared type counts once it is trimmed, in lower case and well formed; otherwise the name
    // decides.
    const mediaType = isMediaType(given) ? given : workbenchAttachmentMediaType(name);
    const root = await realpath(host.cwd);
    // A folder for each attachment, so that two with the same name don't meet.
    const area = await createHiddenFolder(root, [DELIVERY_AREA, attemptId, attachmentId], SKIPPED);
    const destination = path.join(area, name);
    const size = await copyOnce(file, destination);
    // The answer's link finds its file by this id.
    const cloudFile = { id: attachmentId, sha256: await sha256(destination) };
    const resource = { uri: pathToFileURL(destination).href, name, mediaType, size, cloudFile };
    // copyOnce keeps an earlier copy. If that has 9 bytes and the source now has 12, the copy is
    // not what was uploaded, and there is no delivery.
    return size === stats.size
      ? { attachmentId, path: relativeSlashPath(root, destination), resource }
      : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Returns the copies' paths in the conversation's folder, from which its answers take their files. The run has ended
 * and its result counts, so no failure here may take that away.
 */
export async function keepOrchestrationFiles(
  host: MirrorHost,
  runId: string,
  files: readonly OrchestrationResultFile[],
  signal: AbortSignal,
): Promise<string[]> {
  const kept: string[] = [];
  for (const { id, length, load } of files.slice(0, MAX_ORCHESTRATION_FILES)) {
    // Outside the try, so that an abort ends the work and isn't taken for one more file left out.
    signal.throwIfAborted();
    // Uses the announced length, so a file that is too large isn't even loaded.
    if (length > MAX_DELEGATED_ATTACHMENT_BYTES) continue;
    try {
      const { fileName, bytes } = await retryBackgroundRead(load, signal);
      // Resolved inside the try: if the conversation's folder is gone, the files are left out and
      // the run's result still gets through.
      const root = await realpath(host.cwd);
      const area = await createHiddenFolder(root, [DELIVERY_AREA, runId, id], SKIPPED);
      const copy = path.join(area, requireWorkbenchAttachmentName(fileName));
      // The same run may be asked for again, after the user or an agent has changed its file.
      await createFileAtomically(copy, bytes);
      // Also reached when the copy was there before, so a repeated run returns the same paths.
      kept.push(relativeSlashPath(root, copy));
    } catch {
      // The agent is told that it is left out, and its result still links to it.
    }
  }
  return kept;
}
