/*
 * Lists, accepts and declines the invitations addressed to the signed-in account, with requests of
 * its own through `core.fetchImpl`. Both answers load the list again first, so an invitation that
 * is no longer there is noticed before anything is sent. Each answer drops the cached state, and
 * accepting ends in `enterJoinedWorkspace`.
 */
import { readJsonResponse } from "@corvane/client-sdk/controlPlane/jsonResponse.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import {
  normalizeProductPersonalInvitationIds,
  parseProductPersonalInvitations,
  type ProductPersonalInvitation,
} from "@corvane/client-sdk/identity/personalInvitations.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import { safeDesktopApplicationUrl } from "../../../shell/endpoints.ts";
import type { DesktopAuthCore } from "../core.ts";
import { enterJoinedWorkspace } from "./landing.ts";

const DEADLINE_MS = 6000;
const RESPONSE_INVALID = "DESKTOP_PERSONAL_INVITATION_RESPONSE_INVALID";

async function request(
  { baseUrl, fetchImpl }: DesktopAuthCore,
  { accessToken }: LoginSession,
  method: "GET" | "POST",
  path: string,
  failure: string,
): Promise<unknown> {
  const base = safeDesktopApplicationUrl(baseUrl, "DESKTOP_CONTROL_PLANE_HTTPS_REQUIRED");
  // A redirect counts as a failure, so the request with the access token is not repeated at
  // another address. After six seconds the request is aborted.
  const response = await fetchImpl(new URL(path, base), {
    method,
    headers: { Authorization: `Bearer ${accessToken}` },
    redirect: "error",
    signal: AbortSignal.timeout(DEADLINE_MS),
  });
  // The body is read before the status is looked at, so an error from reading it takes precedence
  // over `failure`.
  const payload = await readJsonResponse(response);
  if (!response.ok) throw new Error(failure);
  return payload;
}

/** Another device may have answered it in the meantime. */
function requireListed(listed: readonly ProductPersonalInvitation[], id: string): ProductPersonalInvitation {
  const invitation = listed.find((each) => each.id === id);
  if (!invitation) throw new Error("DESKTOP_PERSONAL_INVITATION_CHANGED");
  return invitation;
}

/** Invitations that are addressed to the signed-in account. */
export function personalInvitations(core: DesktopAuthCore) {
  async function load(session: LoginSession): Promise<readonly ProductPersonalInvitation[]> {
    const failure = "DESKTOP_PERSONAL_INVITATIONS_LOAD_FAILED";
    const list = await request(core, session, "GET", "/v1/me/invitations", failure);
    const invitations = parseProductPersonalInvitations(list);
    // One entry that the parser leaves out fails the whole load: 2 parsed of 3 received is an
    // error, not a shorter list.
    if (!Array.isArray(list) || invitations.length < list.length) throw new Error(RESPONSE_INVALID);
    return invitations;
  }

  // The cached state is dropped even when the request fails, since the answer may have arrived
  // although its response did not.
  async function respondToInvitation(
    session: LoginSession,
    id: string,
    action: "accept" | "reject",
  ): Promise<ValueRecord> {
    const path = `/v1/me/invitations/${encodeURIComponent(id)}/${action}`;
    const failure = `DESKTOP_PERSONAL_INVITATION_${action.toUpperCase()}_FAILED`;
    try {
      const result = await request(core, session, "POST", path, failure);
      // Anything but an object becomes an empty one, so the callers' field checks fail with their
      // own code.
      return isRecord(result) ? result : {};
    } finally {
      // Where the account may work, and whether it may make a workspace, depends on its invitations.
      core.invalidateStatusCache();
    }
  }

  return {
    async listPersonalInvitations(): Promise<readonly ProductPersonalInvitation[]> {
      return load(await core.requireSession());
    },

    async acceptPersonalInvitations(invitationIds: readonly string[]): Promise<DesktopAuthState> {
      const ids = normalizeProductPersonalInvitationIds(invitationIds);
      const [landing] = ids;
      // Compared with the distinct ids, so repeats do no harm: three given with two distinct must
      // leave two.
      if (landing === undefined || ids.length !== new Set(invitationIds).size) {
        throw new Error("DESKTOP_PERSONAL_INVITATION_SELECTION_INVALID");
      }
      const session = await core.requireSession();
      const listed = await load(session);
      // `map` finishes before the loop starts, so a missing invitation stops everything before the
      // first is accepted. The requests then run one by one; if the second fails, the first stays
      // accepted and the desktop does not move.
      for (const { id, workspaceId } of ids.map((each) => requireListed(listed, each))) {
        const accepted = await respondToInvitation(session, id, "accept");
        if (accepted["workspaceId"] !== workspaceId || typeof accepted["role"] !== "string") {
          throw new Error(RESPONSE_INVALID);
        }
      }
      // The first id chosen decides where work goes on, not the last one accepted.
      return enterJoinedWorkspace(core, session, requireListed(listed, landing).workspaceId);
    },

    async rejectPersonalInvitation(invitationId: string): Promise<void> {
      const [id] = normalizeProductPersonalInvitationIds([invitationId]);
      if (id === undefined) throw new Error("DESKTOP_PERSONAL_INVITATION_ID_INVALID");
      const session = await core.requireSession();
      requireListed(await load(session), id);
      const rejected = await respondToInvitation(session, id, "reject");
      // A successful status is not enough: the response must name this invitation and say that it
      // is rejected.
      if (rejected["id"] !== id || rejected["state"] !== "REJECTED") throw new Error(RESPONSE_INVALID);
    },
  };
}
