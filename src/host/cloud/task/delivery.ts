/*
 * Copies files from a task's sandbox to the session's local folder and has them registered in the
 * cloud workspace. Each path is resolved, downloaded through the lease's proxy, written as a local
 * snapshot and then registered, in that order. The snapshot comes first so that a failed
 * registration can still leave the user a file. Registrations are remembered by path and digest
 * while the object lives, so that repeated and simultaneous deliveries of the same content share
 * one.
 */
import { realpath } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import {
  MAX_CLOUD_DELIVERY_PATHS,
  MAX_SANDBOX_FILE_BYTES,
  resolveCloudWorkbenchSessionFilePath,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { attachmentUploadMediaType, UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isRefusedOnWindows } from "@corvane/client-sdk/files/paths.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { hasControlCharacter, isFilledText } from "@corvane/client-sdk/validation/values.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { DeliveredCloudAttachment } from "../../../main/agentRuntime/executionHost.ts";
import { describeUpload, type UploadSource } from "../../../main/files/upload.ts";
import { createFileAtomically } from "../../files/atomicWrite.ts";
import { sha256, sha256Bytes } from "../../files/digests.ts";
import { createHiddenFolder } from "../../workbench/files/hiddenArea.ts";
import { discardBody } from "../sandboxApi.ts";
import { boundedSignal, proxyRequest, type LeaseAccess } from "./leaseAccess.ts";

const PREFIX = "WORKBENCH_CLOUD_ATTACHMENT";
const MAX_NAME_LENGTH = 255;
/** Any other failure of a registration leaves the file delivered, to be registered by a later delivery. */
const FATAL_REGISTRATION_CODES = [
  "WORKBENCH_OWNER_SCOPE_DENIED",
  `${PREFIX}_ACCESS_DENIED`,
  `${PREFIX}_VERSION_CHANGED`,
];

export interface SandboxFile extends UploadSource {
  /** From the session's directory. */
  readonly path: string;
  /**
   * Identifies the content: it goes into the snapshot's folder name and the registration's key,
   * and shows whether the original has changed since.
   */
  readonly sha256: string;
}

/** Returns the id of the file in the cloud workspace. */
export type RegisterFile = (
  file: SandboxFile,
  signal: AbortSignal,
  verifyOriginal: () => Promise<void>,
) => Promise<string>;

/**
 * Accepts a single path component of 1 to 255 UTF-16 units. A backslash is refused on every
 * platform, because the name comes from a sandbox with POSIX paths, where it is an ordinary
 * character, while Windows would split the name there.
 */
export const isDeliverableName = (name: string, platform: NodeJS.Platform): boolean =>
  name.length <= MAX_NAME_LENGTH &&
  /^[^\\/]+$/.test(name) &&
  !hasControlCharacter(name) &&
  !(platform === "win32" && isRefusedOnWindows(name));

/**
 * Named by origin and content, so that a snapshot that a message refers to never changes. One that the user has
 * corrected is theirs: what is sent again gets a place of its own.
 */
async function createAttachmentSnapshot(root: string, source: string, file: SandboxFile): Promise<string> {
  // The first round hashes the source and digest alone, the next adds 1, then 2. Each round
  // therefore looks in another folder, until one is free or already holds the same bytes.
  for (let corrected = 0; ; corrected += 1) {
    const identity = sha256Bytes(
      JSON.stringify([source, file.sha256, ...(corrected > 0 ? [corrected] : [])]),
    );
    const folder = await createHiddenFolder(
      root,
      ["deliveries", identity],
      "WORKBENCH_RESOURCE_SCOPE_DENIED",
    );
    const snapshot = path.join(folder, file.fileName);
    if (await createFileAtomically(snapshot, file.bytes)) return snapshot;
    // A program may hold it so that it can't be read.
    if ((await sha256(snapshot).catch(() => undefined)) === file.sha256) return snapshot;
  }
}

/** Brings the files that an agent made in the sandbox home, as lasting copies in the session's local directory. */
export class DesktopCloudAttachmentDelivery {
  readonly #access: LeaseAccess;
  readonly #registerFile: RegisterFile;
  /** By path and digest. */
  readonly #registrations = new Map<string, Promise<string>>();

  constructor(access: LeaseAccess, registerFile: RegisterFile) {
    this.#access = access;
    this.#registerFile = registerFile;
  }

  async deliver(
    cwd: string,
    paths: readonly string[],
    request?: AbortSignal,
  ): Promise<DeliveredCloudAttachment[]> {
    const { sessionId } = this.#access;
    // Either the closing of the task handle or the caller's own abort ends the delivery.
    const signal = AbortSignal.any([this.#access.signal, ...(request ? [request] : [])]);
    signal.throwIfAborted();
    // The limit counts the paths as given, before duplicates are removed.
    if (paths.length < 1 || paths.length > MAX_CLOUD_DELIVERY_PATHS || !paths.every(isFilledText))
      throw new Error(`${PREFIX}_DELIVERY_INPUT_INVALID`);
    const root = await realpath(cwd);
    const delivered: DeliveredCloudAttachment[] = [];
    // Compares resolved paths, so two spellings of one file are delivered once. The files are
    // handled one by one; if one fails, the call rejects, but snapshots already written stay on
    // disk.
    for (const source of new Set(
      paths.map((each) => resolveCloudWorkbenchSessionFilePath(sessionId, each.trim())),
    )) {
      if (!isDeliverableName(path.posix.basename(source), process.platform))
        throw new Error(`${PREFIX}_DELIVERY_NAME_INVALID`);
      const file = await this.#read(source, signal);
      // The abort is checked again after each step, because a step that has already finished
      // doesn't notice it, and the next one would still write or register.
      signal.throwIfAborted();
      const uri = pathToFileURL(await createAttachmentSnapshot(root, source, file)).href;
      signal.throwIfAborted();
      const id = await this.#register(source, file, signal);
      signal.throwIfAborted();
      const { fileName: name, mediaType, bytes, sha256 } = file;
      delivered.push({ uri, name, mediaType, size: bytes.length, ...(id && { cloudFile: { id, sha256 } }) });
    }
    return delivered;
  }

  async #read(source: string, signal: AbortSignal): Promise<SandboxFile> {
    // Adds the time limit of one request, counted anew for each download.
    const response = await proxyRequest(this.#access, "file-download", {
      query: { path: source },
      signal: boundedSignal(this.#access, signal),
    });
    if (!response.ok) {
      discardBody(response);
      throw new Error(`${PREFIX}_READ_FAILED:${response.status}`);
    }
    const bytes = await readResponseLimited(response, MAX_SANDBOX_FILE_BYTES, `${PREFIX}_TOO_LARGE`);
    const fileName = path.posix.basename(source);
    // Drops the parameters: "text/plain; charset=utf-8" becomes "text/plain". When the header is
    // missing, empty or names the unknown type, the next line goes by the file's name.
    const reported = response.headers.get("content-type")?.split(";")[0]?.trim() || UNKNOWN_MEDIA_TYPE;
    const mediaType = reported === UNKNOWN_MEDIA_TYPE ? attachmentUploadMediaType(fileName) : reported;
    const { sha256 } = await describeUpload({ fileName, mediaType, bytes });
    const relative = path.posix.relative(cloudWorkbenchSessionDirectory(this.#access.sessionId), source);
    return { path: relative, fileName, mediaType, bytes, sha256 };
  }

  async #register(source: string, file: SandboxFile, signal: AbortSignal): Promise<string | undefined> {
    // Encoded as JSON, so that no path can run into the digest and produce another pair's key.
    const key = JSON.stringify([source, file.sha256]);
    // Downloads the file a second time and compares digests. The registration calls this before it
    // uploads the bytes held in memory, which must still match the file in the sandbox.
    const verifyOriginal = async () => {
      if ((await this.#read(source, signal)).sha256 !== file.sha256)
        throw new Error(`${PREFIX}_VERSION_CHANGED`);
    };
    // There is no await between the lookup and the set, so a second delivery can't slip in and
    // start a registration of its own.
    const registration = this.#registrations.get(key) ?? this.#registerFile(file, signal, verifyOriginal);
    this.#registrations.set(key, registration);
    try {
      return await registration;
    } catch (failure) {
      // Several deliveries may wait for the same failed promise. The first one removes it, and by
      // the time the others get here a new attempt may have its place, which must stay.
      if (this.#registrations.get(key) === registration) this.#registrations.delete(key);
      // An abort must end the delivery, and not pass for a registration that can be made up for
      // later.
      signal.throwIfAborted();
      if (FATAL_REGISTRATION_CODES.includes(failureText(failure))) throw failure;
      console.warn("云端附件登记未完成，已保留本机交付副本");
      return undefined;
    }
  }
}
