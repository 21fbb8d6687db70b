/*
 * Sends meeting requests to the server with the member's token and reads the answers. A page's
 * command is turned into a request, authorized and sent, and its answer is returned only if the
 * login still holds. Callers that already have access use the sending step alone, without that
 * last check.
 */
import { meetingBase, meetingRequest, type MeetingRequest } from "@corvane/client-sdk/meetings/commands.ts";
import { meetingResponse } from "@corvane/client-sdk/meetings/responses.ts";
import { authorizeMeetings, holdAccess, type AuthorizedAccess, type MeetingIdentity } from "./scope.ts";

const TIMEOUT_MS = 30_000;

export interface MeetingApi {
  readonly url: string;
  /** A page's command. The answer is for the login that asked, and nobody after it. */
  request(workspaceId: string, command: unknown, signal?: AbortSignal): Promise<unknown>;
  send(access: AuthorizedAccess, request: MeetingRequest, signal?: AbortSignal): Promise<unknown>;
}

export function createMeetingApi(
  apiUrl: string,
  identity: MeetingIdentity,
  fetchImpl: typeof fetch,
): MeetingApi {
  // Drops one final slash. The journal's name is derived from this value too, so both spellings
  // lead to the same journal.
  const url = apiUrl.replace(/\/$/, "");

  async function send(
    { tenantId, workspaceId, token }: AuthorizedAccess,
    { method, path, resource, body, contentType, sha256, idempotencyKey }: MeetingRequest,
    signal?: AbortSignal,
  ): Promise<unknown> {
    // Applies beside a caller's signal as well: whichever aborts first ends the request.
    const deadline = AbortSignal.timeout(TIMEOUT_MS);
    const response = await fetchImpl(`${url}${meetingBase(tenantId, workspaceId, resource)}${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        "Content-Type": contentType ?? "application/json",
        ...(sha256 !== undefined && { "X-Content-SHA256": sha256 }),
        ...(idempotencyKey !== undefined && { "Idempotency-Key": idempotencyKey }),
      },
      ...(body !== undefined && { body }),
      redirect: "error",
      cache: "no-store",
      signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
    });
    return meetingResponse(response);
  }

  return {
    url,
    send,
    async request(workspaceId, command, signal) {
      // Comes first, so that a malformed command throws before access is asked for.
      const request = meetingRequest(command);
      const access = await authorizeMeetings(identity, workspaceId);
      // Taken before sending and called after the answer, which is thrown away if the check fails.
      const verify = await holdAccess(identity, access);
      const answer = await send(access, request, signal);
      await verify();
      return answer;
    },
  };
}
