/*
 * Checks a picture that arrives as base64 and stores it through the shared upload routine. That
 * routine is given two steps of its own here, an authorisation and a commit, both JSON posts to
 * the workspace's avatar address. The destination says where to send them and how error codes
 * begin, so that different callers get their own codes. The optional deadline covers the whole
 * transfer, while each post also has its own shorter timeout.
 */
import { readJsonResponse } from "@corvane/client-sdk/controlPlane/jsonResponse.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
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
import { uploadFile } from "./upload.ts";

/**
 * Applies to the decoded bytes, not to the base64 text, which is about a third longer.
 */
const MAXIMUM_BYTES = 2 * 1024 * 1024;
/** For the authorisation and the commit; the whole transfer has a longer deadline. */
const REQUEST_TIMEOUT_MS = 30_000;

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
  /** In place of the one code for any malformed authorisation. */
  readonly grantCodes?: Readonly<Record<"uploadId" | "uploadUri", string>>;
}

function readImage({ fileName, mediaType, content }: DesktopAvatarUpload, prefix: string) {
  const type = mediaType.toLowerCase();
  if (!isOneOf(type, ["image/jpeg", "image/png", "image/webp"])) throw new Error(`${prefix}_TYPE_INVALID`);
  const name = parse(multiline(255), fileName, `${prefix}_NAME_INVALID`);
  if (name === "") throw new Error(`${prefix}_NAME_INVALID`);
  // Buffer.from skips characters that aren't base64 instead of failing, so the text is checked
  // first. "QUJD" has 4 characters and gives 3 bytes. Empty text passes this line, since 0 is a
  // multiple of 4, and is caught by the size check.
  if (content.length % 4 !== 0 || !isBase64(content)) throw new Error(`${prefix}_CONTENT_INVALID`);
  const bytes = Buffer.from(content, "base64");
  if (bytes.length === 0 || bytes.length > MAXIMUM_BYTES) throw new Error(`${prefix}_SIZE_INVALID`);
  return { name, type, bytes };
}

/** The response's record. An error's detail is passed on only when it is a code. */
async function readRecord(request: Promise<Response>, code: string): Promise<ValueRecord> {
  let response: Response;
  let body: unknown;
  try {
    response = await request;
    body = await readJsonResponse(response);
  } catch (cause) {
    throw new Error(code, { cause });
  }
  // An answer that is valid JSON but not a record is treated like a failure, even with a success
  // status.
  const record = isRecord(body) ? body : undefined;
  if (response.ok && record) return record;
  const detail = record?.["detail"];
  throw new Error(!response.ok && isCode(detail) ? detail : code);
}

/** Stores a picture and returns the reference that a profile or workspace uses for it. */
export async function uploadAvatar(
  { fetchImpl, baseUrl, bearer, tenantId, workspaceId, prefix, grantCodes }: AvatarDestination,
  avatar: DesktopAvatarUpload,
  deadline?: AbortSignal,
): Promise<AvatarRecord> {
  const { name, type, bytes } = readImage(avatar, prefix);
  // One trailing slash of the base is dropped so that the path doesn't begin with two. The actions
  // are appended directly, as ":authorize" or as "/", the upload id and ":commit".
  const avatars = `${baseUrl.replace(/\/$/, "")}/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/avatar-uploads`;
  // The timeout starts anew with each post. Whichever signal aborts first, this one or the
  // caller's, ends the request.
  const post = (action: string, body: object, { signal }: CallOptions) =>
    fetchImpl(avatars + action, {
      method: "POST",
      headers: { Authorization: `Bearer ${bearer}`, "Content-Type": "application/json" },
      body: JSON.stringify(body),
      cache: "no-store",
      redirect: "error",
      signal: AbortSignal.any([AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(signal ? [signal] : [])]),
    });

  const invalid = `${prefix}_RESPONSE_INVALID`;
  // A caller can tell a bad upload id from a bad address by passing two codes; otherwise both give
  // the general response error.
  const codes = grantCodes ?? { uploadId: invalid, uploadUri: invalid };
  const transport = {
    baseUrl,
    fetchImpl,
    codes: { uriInvalid: codes.uploadUri, uploadFailed: `${prefix}_UPLOAD_FAILED` },
  };
  const file = { fileName: name, mediaType: type, bytes };
  const stored = await uploadFile(
    transport,
    file,
    {
      authorize: async (request, options) => {
        const upload = await readRecord(post(":authorize", request, options), `${prefix}_AUTHORIZE_FAILED`);
        return {
          uploadId: parse(line(200), upload["uploadId"], codes.uploadId),
          uploadUri: parse(line(2000), upload["uploadUri"], codes.uploadUri),
        };
      },
      // The id came from the server's answer and is encoded so that it stays a single path
      // segment.
      commit: ({ uploadId }, { sha256 }, options) =>
        readRecord(
          post(`/${encodeURIComponent(uploadId)}:commit`, { sha256 }, options),
          `${prefix}_COMMIT_FAILED`,
        ),
    },
    deadline && { signal: deadline, committing: () => deadline.throwIfAborted() },
  );
  return stored as unknown as AvatarRecord;
}
