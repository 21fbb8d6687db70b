import { createHash } from "node:crypto";
import { readJsonResponse } from "@corvane/client-sdk/controlPlane/jsonResponse.ts";
import type { AvatarRecord } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import {
  CODE_PATTERN,
  isOneOf,
  isRecord,
  textOf,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { line, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAvatarUpload } from "../../shared/identity/types.ts";
import { desktopUploadRequest, trustedUploadUrl } from "./upload.ts";

const MAXIMUM_BYTES = 2 * 1024 * 1024;
/** For a question and its answer; the picture itself takes as long as it needs. */
const DEADLINE_MS = 30_000;

const isCode = textOf(CODE_PATTERN);
const isBase64 = textOf(/^[A-Za-z0-9+/]*={0,2}$/);

/** Whose picture it is to be, and where it is kept. */
export interface AvatarDestination {
  readonly fetchImpl: typeof fetch;
  readonly baseUrl: string;
  readonly bearer: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  /** Begins the code of every failure. */
  readonly prefix: string;
}

function readImage({ fileName, mediaType, content }: DesktopAvatarUpload, prefix: string) {
  const type = mediaType.toLowerCase();
  if (!isOneOf(type, ["image/jpeg", "image/png", "image/webp"])) throw new Error(`${prefix}_TYPE_INVALID`);
  const name = parse(multiline(255), fileName, `${prefix}_NAME_INVALID`);
  if (name === "") throw new Error(`${prefix}_NAME_INVALID`);
  if (content.length % 4 !== 0 || !isBase64(content)) throw new Error(`${prefix}_CONTENT_INVALID`);
  const bytes = Buffer.from(content, "base64");
  if (bytes.length === 0 || bytes.length > MAXIMUM_BYTES) throw new Error(`${prefix}_SIZE_INVALID`);
  return { name, type, bytes };
}

/** The answer's record. What a refusal says is passed on only when it is a code. */
async function answerOf(answer: Promise<Response>, code: string): Promise<ValueRecord> {
  let response: Response;
  let body: unknown;
  try {
    response = await answer;
    body = await readJsonResponse(response);
  } catch (cause) {
    throw new Error(code, { cause });
  }
  const told = isRecord(body) ? body : undefined;
  if (response.ok && told) return told;
  const detail = told?.["detail"];
  throw new Error(!response.ok && isCode(detail) ? detail : code);
}

/** Stores a picture and answers how a profile or a workspace refers to it. */
export async function uploadAvatar(
  { fetchImpl, baseUrl, bearer, tenantId, workspaceId, prefix }: AvatarDestination,
  avatar: DesktopAvatarUpload,
): Promise<AvatarRecord> {
  const { name, type, bytes } = readImage(avatar, prefix);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const avatars = `${baseUrl.replace(/\/$/, "")}/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/avatar-uploads`;
  const ask = (action: string, body: object) =>
    fetchImpl(avatars + action, {
      method: "POST",
      headers: { Authorization: `Bearer ${bearer}`, "Content-Type": "application/json" },
      body: JSON.stringify(body),
      cache: "no-store",
      redirect: "error",
      signal: AbortSignal.timeout(DEADLINE_MS),
    });

  const invalid = `${prefix}_RESPONSE_INVALID`;
  const upload = await answerOf(
    ask(":authorize", { fileName: name, mediaType: type, length: bytes.length, sha256 }),
    `${prefix}_AUTHORIZE_FAILED`,
  );
  const uploadId = parse(line(200), upload["uploadId"], invalid);
  const address = trustedUploadUrl(parse(line(2000), upload["uploadUri"], invalid), baseUrl, invalid);
  try {
    const request = desktopUploadRequest(bytes, type, { cache: "no-store", redirect: "error" });
    const { ok, body } = await fetchImpl(address, request);
    await body?.cancel();
    if (!ok) throw new Error("The address refuses the bytes");
  } catch (cause) {
    throw new Error(`${prefix}_UPLOAD_FAILED`, { cause });
  }
  const stored = await answerOf(
    ask(`/${encodeURIComponent(uploadId)}:commit`, { sha256 }),
    `${prefix}_COMMIT_FAILED`,
  );
  return stored as unknown as AvatarRecord;
}
