import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { count, timestamp } from "../validation/schemas.ts";
import { hasControlCharacter } from "../validation/values.ts";
import { cloudWorkbenchSessionDirectory } from "../workbench/cloudSessions.ts";

export const CLOUD_SANDBOX_SERVER_NAME = "corvane-cloud-sandbox";
export const CLOUD_SANDBOX_HEARTBEAT_MS = 45_000;
export const CLOUD_SANDBOX_LEASE_NOT_FOUND = "CLOUD_SANDBOX_LEASE_NOT_FOUND";
export const CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD = "corvane/session/deliver_cloud_attachments";
export const MAX_CLOUD_DELIVERY_PATHS = 20;
/** In either direction. */
export const MAX_SANDBOX_FILE_BYTES = 200 * 1024 * 1024;
/** The lease registers files up to this size itself; larger ones are uploaded. */
export const MAX_REGISTERED_FILE_BYTES = 21 * 1024 * 1024;

export const SANDBOX_TOOLS = {
  execute: "sandbox_execute_bash",
  list: "sandbox_list_files",
  read: "sandbox_read_file",
  write: "sandbox_write_file",
} as const;

export type SandboxProxy = "desktop" | "mcp" | "file-upload" | "file-download";

/** Where the control plane serves a lease. */
export const sandboxProxyPath = (proxy: SandboxProxy, leaseId: string): string =>
  `/v1/cloud-sandbox/${proxy}/${encodeURIComponent(leaseId)}`;

/** The body of a request to the file-upload proxy. */
export function sandboxUploadForm(path: string, content: Blob): FormData {
  const form = new FormData();
  form.set("path", path);
  form.set("file", content, path.slice(path.lastIndexOf("/") + 1));
  return form;
}

export interface CloudSandboxLease {
  readonly state: "READY" | "QUEUED";
  readonly desktopState: "STARTING" | "FAILED" | "READY";
  readonly requestId: string;
  readonly leaseId: string;
  readonly instanceId: string;
  readonly baseUrl: string;
  readonly accessToken: string;
  readonly desktopUrl: string;
  readonly mcpPath: string;
  readonly expiresAt: string;
  readonly retryAfterSeconds: number;
  readonly workingDirectory?: string;
}

export type CloudSandboxConnection =
  | { readonly state: "unavailable" }
  | {
      readonly state: "ready";
      readonly desktopUrl: string;
      readonly desktopState: CloudSandboxLease["desktopState"];
      readonly interactive: true;
      readonly directory: string;
      readonly directoryBookmark: string;
    };

const preparationSchema = z.lazy(() =>
  z.object({
    state: z.enum(["READY", "QUEUED"]),
    preparationId: z.string(),
    requestId: z.string(),
    expiresAt: timestamp,
    retryAfterSeconds: count,
  }),
);
export type CloudSandboxPreparation = z.infer<typeof preparationSchema>;

export const PREPARATION_INVALID = "CLOUD_SANDBOX_PREPARATION_INVALID";

export function parseCloudSandboxPreparation(value: unknown, id: string): CloudSandboxPreparation {
  const preparation = parse(preparationSchema, value, PREPARATION_INVALID);
  const { state, preparationId, requestId, retryAfterSeconds } = preparation;
  if (
    preparationId !== id ||
    requestId !== `prepare-${id}` ||
    (state === "QUEUED" && retryAfterSeconds === 0)
  )
    throw new Error(PREPARATION_INVALID);
  return preparation;
}

/** The segments of a path below the directory; nothing for one that leaves it or names a parent. */
export function sandboxPathSegments(directory: string, path: string): string[] | undefined {
  const isBelow = path === directory || path.startsWith(`${directory}/`);
  if ((path.startsWith("/") && !isBelow) || path.includes("\0")) return undefined;
  const segments = path.slice(isBelow ? directory.length : 0).split("/");
  return segments.includes("..")
    ? undefined
    : segments.filter((segment) => segment !== "" && segment !== ".");
}

/** The absolute sandbox path of a file in the session's directory. */
export function resolveCloudWorkbenchSessionFilePath(sessionId: string, path: string): string {
  const directory = cloudWorkbenchSessionDirectory(sessionId);
  const segments = sandboxPathSegments(directory, path);
  if (!segments?.length || segments.slice(0, -1).some(hasControlCharacter))
    throw new Error("WORKBENCH_CLOUD_ATTACHMENT_PATH_INVALID");
  return [directory, ...segments].join("/");
}
