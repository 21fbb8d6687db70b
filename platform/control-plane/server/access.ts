/*
 * Decides who may call an operation, and in which workspace. A request is first held against the
 * names of this machine, then its bearer token is turned into a principal by the first
 * authenticator that knows it. For operations with workspace access, authorize finds the workspace
 * that the request names and adds workspace, tenant and role to the caller. Refusals are thrown as
 * ApiError.
 */
import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { DESKTOP_KEY_HEADER } from "@corvane/client-sdk/controlPlane/desktopKey.ts";
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { hashOf } from "../login/secrets.ts";
import {
  ApiError,
  type Authenticator,
  type Caller,
  type ControlPlane,
  type Principal,
  type WorkspaceCaller,
} from "../module.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { headerValue, namedValue, type RequestInput } from "./arguments.ts";

/**
 * The server is for programs on this machine. A web page in a local browser can reach it too, directly or
 * through DNS rebinding, and must get nothing.
 */
export function rejectWebPages({ headers, socket }: IncomingMessage): void {
  const hosts = [`127.0.0.1:${socket.localPort}`, `localhost:${socket.localPort}`];
  // A missing Host header counts as an empty name and is refused as well.
  if (!hosts.includes(headers.host?.toLowerCase() ?? "")) throw new ApiError(421, "HOST_DENIED");
  const { origin } = headers;
  if (origin !== undefined && !hosts.some((host) => origin === `http://${host}`)) {
    throw new ApiError(403, "ORIGIN_DENIED");
  }
}

export function isOwnDesktop({ desktopKey }: ControlPlane, { headers }: IncomingMessage): boolean {
  const given = headers[DESKTOP_KEY_HEADER];
  // timingSafeEqual throws if its buffers differ in length, so it gets the hashes of both keys and
  // not the keys, whose lengths may differ. Without the header the result is false before anything
  // is compared.
  return isString(given) && timingSafeEqual(Buffer.from(hashOf(given)), Buffer.from(hashOf(desktopKey)));
}

export function bearerToken({ headers }: IncomingMessage): string {
  const token = /^Bearer (\S+)$/i.exec(headers.authorization ?? "")?.[1];
  if (token === undefined) throw new ApiError(401, "AUTHENTICATION_REQUIRED");
  return token;
}

export function authenticate(
  authenticators: readonly Authenticator[],
  request: IncomingMessage,
  operation: Operation,
): Principal {
  const token = bearerToken(request);
  for (const authenticator of authenticators) {
    const principal = authenticator(token, operation);
    if (principal) return principal;
  }
  // Reached when there is a token that no authenticator recognises; a missing token has failed
  // earlier with its own code.
  throw new ApiError(401, "IDENTITY_TOKEN_INVALID");
}

function requestedWorkspace({ workspaceSource }: Operation, input: RequestInput): string {
  if (workspaceSource === "arguments") return namedValue(input, "workspaceId");
  if (workspaceSource === "header") return headerValue(input, "X-Corvane-Workspace");
  // A body that isn't an object, or whose id isn't a string, gives an empty id.
  const workspaceId = isRecord(input.body) && input.body["workspaceId"];
  return isString(workspaceId) ? workspaceId : "";
}

/** Enforces the workspace scope and role that the operation declares. */
export function authorize(
  plane: ControlPlane,
  caller: Caller,
  operation: Operation,
  input: RequestInput,
): Caller | WorkspaceCaller {
  if (operation.access !== "workspace") return caller;
  const workspaceId = requestedWorkspace(operation, input);
  // Without onlyWorkspaceId the id is compared with itself and passes. A caller that is bound to
  // "w1" and asks for "w2" gets a 404.
  if (workspaceId !== (caller.onlyWorkspaceId ?? workspaceId)) throw new ApiError(404, "WORKSPACE_NOT_FOUND");
  const { tenantId, role } = requireMembership(plane, caller, workspaceId, operation.minimumRole);
  // A wrong tenant gets the same answer as a wrong workspace, so the response doesn't tell which
  // of the two didn't fit.
  if (operation.checksTenant && namedValue(input, "tenantId") !== tenantId) {
    throw new ApiError(404, "WORKSPACE_NOT_FOUND");
  }
  return { ...caller, workspaceId, tenantId, role };
}
