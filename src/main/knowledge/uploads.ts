import { open, type FileHandle } from "node:fs/promises";
import path from "node:path";
import { supportsDesensitizationFile } from "@corvane/client-sdk/desensitization/formats.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import { isBoolean, isString } from "@corvane/client-sdk/validation/values.ts";
import { prepareDesensitizationFile, runDesensitizationFileTransfer } from "../desensitization/gateway.ts";
import { knowledgeResponse, type SendKnowledge } from "./http.ts";
import type { KnowledgeAccess } from "./scope.ts";

const MAX_BYTES = 200 * 1024 * 1024;
const MAX_NAME_LENGTH = 500;
/** Every piece leaves garbage behind, which made the heap grow by tens of megabytes with small ones. */
const BUFFER_BYTES = 512 * 1024;
const BUFFERS = 4;
/** Two minutes are plenty for a document, and far too little for a film. */
const MIN_TRANSFER_MS = 120_000;
const SLOW_BYTES_PER_SECOND = 512 * 1024;
const CONTEXT_ID = /^draft:knowledge-[\w-]{1,60}$/;
const SOURCE_TOKEN = /^[\w-]{43}$/;

const invalidInput = () => new Error("invalidInput");

function requirePrivacy(privacy: KnowledgeUploadPrivacy | undefined): void {
  if (!privacy) return;
  const { desensitizationContextId: id, desensitizationEnabled: enabled } = privacy;
  if (!isBoolean(enabled) || !isString(id) || !CONTEXT_ID.test(id))
    throw new Error("DESENSITIZATION_INPUT_INVALID");
}

/** The server checks that the file was redacted by the rules in force, for which it needs both versions. */
function contextFields(privacy: KnowledgeUploadPrivacy | undefined): [string, string][] {
  if (privacy?.contextVersion === undefined || privacy.tenantVersion === undefined) return [];
  return [
    ["contextId", privacy.desensitizationContextId],
    ["contextVersion", String(privacy.contextVersion)],
    ["tenantVersion", String(privacy.tenantVersion)],
    ["desensitizationEnabled", String(privacy.desensitizationEnabled)],
  ];
}

export interface KnowledgeUploadContext {
  readonly authorize: (workspaceId: string) => Promise<KnowledgeAccess>;
  readonly send: SendKnowledge;
}

export async function uploadKnowledgeFile(
  { authorize, send }: KnowledgeUploadContext,
  workspaceId: string,
  libraryId: string,
  maintenance: boolean,
  filename: string,
  bytes: Uint8Array,
  privacy?: KnowledgeUploadPrivacy,
): Promise<unknown> {
  const isFile = bytes instanceof Uint8Array && bytes.length > 0 && bytes.length <= MAX_BYTES;
  if (!isFile || !isString(filename) || filename.length > MAX_NAME_LENGTH || !isBoolean(maintenance))
    throw invalidInput();
  requirePrivacy(privacy);
  const access = await authorize(workspaceId);
  const { source, sourceToken } = privacy ?? {};
  if (source && source !== "local" && source !== "blank") throw invalidInput();
  if (sourceToken && !SOURCE_TOKEN.test(sourceToken)) throw invalidInput();
  const given: DesensitizationFile = { fileName: filename, mediaType: "application/octet-stream", bytes };
  const file = supportsDesensitizationFile(filename)
    ? await prepareDesensitizationFile(
        workspaceId,
        given,
        privacy?.desensitizationEnabled,
        privacy?.desensitizationContextId,
      )
    : given;
  const current = await authorize(workspaceId);
  if (current.base !== access.base || current.sessionId !== access.sessionId)
    throw new Error("DESENSITIZATION_SCOPE_CHANGED");

  const form = new FormData();
  form.set("libraryId", libraryId);
  form.set("maintenance", String(maintenance));
  form.set(
    "file",
    new Blob([file.bytes as Uint8Array<ArrayBuffer>], { type: file.mediaType }),
    file.fileName,
  );
  for (const [name, value] of contextFields(privacy)) form.set(name, value);
  if (source) form.set("source", source);
  if (sourceToken) form.set("sourceToken", sourceToken);
  return runDesensitizationFileTransfer(async ({ signal }) =>
    knowledgeResponse(await send(current, { path: "sources/upload", body: form, signal })),
  );
}

/**
 * The file's first bytes as they are asked for: it may grow meanwhile, and the server gets what was announced.
 * The buffers take turns, as new ones would pile up faster than they are collected. A connection asks for more
 * only when it has sent what it has, so a buffer's turn comes long after that.
 */
function contentOf(file: FileHandle, length: number): ReadableStream<Uint8Array<ArrayBuffer>> {
  const buffers = Array.from({ length: BUFFERS }, () => new Uint8Array(BUFFER_BYTES));
  let position = 0;
  return new ReadableStream(
    {
      async pull(controller) {
        const buffer = buffers.shift() as Uint8Array<ArrayBuffer>;
        buffers.push(buffer);
        const wanted = Math.min(BUFFER_BYTES, length - position);
        const { bytesRead } = await file.read(buffer, 0, wanted, position);
        position += bytesRead;
        if (bytesRead > 0) controller.enqueue(buffer.subarray(0, bytesRead));
        // A file that has become shorter ends the transfer, whose length is then wrong.
        if (bytesRead === 0 || position === length) controller.close();
      },
    },
    { highWaterMark: 0 },
  );
}

/** Recordings go from the disk to the server as they are. */
export async function uploadKnowledgeMedia(
  { authorize, send }: KnowledgeUploadContext,
  workspaceId: string,
  libraryId: string,
  maintenance: boolean,
  filename: string,
  sourcePath: string,
  privacy?: KnowledgeUploadPrivacy,
): Promise<unknown> {
  const maximum = knowledgeMediaMaximumBytes(filename);
  const namesFile = path.isAbsolute(sourcePath) && path.basename(sourcePath) === filename;
  if (maximum === undefined || !namesFile || !isBoolean(maintenance)) throw invalidInput();
  requirePrivacy(privacy);
  if (privacy?.sourceToken || (privacy?.source && privacy.source !== "local")) throw invalidInput();
  const access = await authorize(workspaceId);
  await using file = await open(sourcePath);
  const stats = await file.stat();
  if (!stats.isFile()) throw invalidInput();
  if (stats.size === 0) throw new Error("uploadEmptyError");
  if (stats.size > maximum) throw new Error("uploadSizeError");
  const query = new URLSearchParams([
    ["libraryId", libraryId],
    ["maintenance", String(maintenance)],
    ["filename", filename],
    ...contextFields(privacy),
  ]);
  const answer = await runDesensitizationFileTransfer(
    async ({ signal }) =>
      knowledgeResponse(
        await send(access, {
          path: `sources/media-upload?${query.toString()}`,
          headers: { "Content-Type": "application/octet-stream", "Content-Length": String(stats.size) },
          body: contentOf(file, stats.size),
          signal,
        }),
      ),
    MIN_TRANSFER_MS + (stats.size / SLOW_BYTES_PER_SECOND) * 1000,
  );
  await access.verify();
  return answer;
}
