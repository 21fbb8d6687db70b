/*
 * Serves sample MCP tools over HTTP and lets a member connect to them by giving consent. `start`
 * keeps an attempt in memory and asks for consent in the background, while `poll` and `list`
 * report how it stands. The first view after a yes drops the attempt and stores a connector whose
 * URL leads back to the POST route here. From then on the stored server record decides that the
 * member is connected, and `disconnect` ends whichever of the two exists.
 */
import { DEFAULT_MCP_TIMEOUT_MS } from "@corvane/client-sdk/connectors/input.ts";
import {
  MCP_MANAGED_PROVIDERS,
  MCP_PROVIDER_NOT_CONFIGURED,
  STAND_INS_VARIABLE,
  type ManagedConnectionView,
} from "@corvane/client-sdk/connectors/managed.ts";
import { wpsStandInUrl } from "@corvane/client-sdk/connectors/standInPages.ts";
import { canConfigurePersonalMcp } from "@corvane/client-sdk/connectors/records.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { toolResponder } from "@corvane/mcp/server.ts";
import { SAMPLE_TOOLS } from "../../connector-stand-ins/sampleTools.ts";
import { askForConsent } from "../../connector-stand-ins/standIn.ts";
import type { Member } from "../agents/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type RawRoutes } from "../module.ts";
import { readContent } from "../server/readContent.ts";
import { disconnectSignal, sendResult } from "../server/responses.ts";
import { archiveServer } from "./bindings.ts";
import { storeConnector } from "./connectorEdits.ts";
import { mcpServerRecords, serverDenied, serverInvalid, type Server } from "./store.ts";

/**
 * The accounts that a platform authorises for its members. This one has an account with no outside service:
 * consent is given on a local page, and a connection is a connector to a server here that has sample data.
 */

const SERVERS_PATH = "/v1/connector-stand-ins/";
const MAX_MESSAGE_BYTES = 1024 * 1024;
const CONSENT_TIMEOUT_MS = 10 * 60_000;
const POLL_MS = 1000;

/**
 * An id is at once the provider id, the `catalogId` of the stored connector and the end of its
 * URL, so connectors already stored stop matching if it changes.
 */
const STAND_INS = [
  {
    id: "tencent-survey-mcp",
    name: "Tencent Survey",
    pageOf: (code: string) => `https://wj.qq.com/oauth?code=${code}`,
  },
  {
    id: "tianyancha-mcp",
    name: "Tianyancha",
    pageOf: (code: string) => `https://open.tianyancha.com/oauth?code=${code}`,
  },
  { id: "wps-mcp", name: "WPS", pageOf: wpsStandInUrl },
] as const;

/**
 * This ignores the environment switch, so a connector stored earlier still gets answers from the
 * route when new ones are no longer offered.
 */
const standInOf = (id: string | undefined) => STAND_INS.find((each) => each.id === id);

/** The services have MCP servers of their own, which members reach with a key. */
const offeredStandIn = (id: string) => (process.env[STAND_INS_VARIABLE] === "1" ? standInOf(id) : undefined);

/** It has no secrets and changes nothing, so it asks for no token. */
export const standInRoutes: RawRoutes = {
  async [`POST ${SERVERS_PATH}`](url, request, response) {
    const standIn = standInOf(url.pathname.slice(SERVERS_PATH.length));
    if (!standIn) throw new ApiError(404, "NOT_FOUND");
    const serverInfo = { name: `${standIn.id}-stand-in`, version: "1.0.0" };
    const message = parseJson((await readContent(request, MAX_MESSAGE_BYTES)).toString());
    const outcome = await toolResponder({ serverInfo, tools: SAMPLE_TOOLS[standIn.id] }).respond(message);
    // A message that calls for no reply, such as a notification, gets an empty 202.
    if (outcome) await sendResult(response, outcome, disconnectSignal(response));
    else response.writeHead(202).end();
  },
  // MCP clients may try GET to open an event stream; 405 tells them that there is none.
  [`GET ${SERVERS_PATH}`]: () => Promise.reject(new ApiError(405, "METHOD_NOT_ALLOWED")),
};

interface Attempt {
  readonly connectionId: string;
  readonly authorizationUrl: Promise<string>;
  readonly controller: AbortController;
  /**
   * Undefined while the member has yet to answer. True lasts only until the next view stores the
   * connector; false stays until a new start or a disconnect.
   */
  isAllowed?: boolean;
}

/**
 * `list` and `operate` share the attempts of one call, so both must come from the same returned
 * object.
 */
export function standInAccounts(plane: ControlPlane) {
  /** By workspace, member and provider. An attempt ends with a restart, as its page does. */
  const attempts = new Map<string, Attempt>();
  const keyOf = ({ workspaceId, actorId }: Member, providerId: string) =>
    `${workspaceId}/${actorId}/${providerId}`;

  const serverOf = (member: Member, catalogId: string): Server | undefined =>
    mcpServerRecords
      .list(plane, member, { where: { ownerActorId: member.actorId, lifecycle: "ACTIVE" } })
      .find((server) => server.catalogId === catalogId);

  async function viewOf(member: Member, providerId: string): Promise<ManagedConnectionView> {
    // One that is connected can still be disconnected.
    if (!offeredStandIn(providerId) && !serverOf(member, providerId))
      return { providerId, state: "not_connected", errorCode: MCP_PROVIDER_NOT_CONFIGURED };
    // Awaited before the attempt is read: from there to the stored connector nothing yields, so
    // two polls at once can't both store it.
    const origin = await plane.origin;
    const attempt = attempts.get(keyOf(member, providerId));
    if (attempt?.isAllowed) {
      attempts.delete(keyOf(member, providerId));
      storeConnector(plane, member, attempt.connectionId, {
        name: providerId,
        catalogId: providerId,
        transport: "STREAMABLE_HTTP",
        command: origin + SERVERS_PATH + providerId,
        arguments: [],
        environmentReferences: {},
        timeoutMs: DEFAULT_MCP_TIMEOUT_MS,
      });
    }
    const provider = { providerId, isStandIn: true };
    // Looked up after the storing above, so the view that finds the consent already says
    // "connected".
    const server = serverOf(member, providerId);
    if (server) return { ...provider, state: "connected", connectionId: server.id, serverId: server.id };
    if (!attempt) return { ...provider, state: "not_connected" };
    const { connectionId } = attempt;
    if (attempt.isAllowed === false) return { ...provider, connectionId, state: "failed" };
    // Waits until the consent page has its code, and rejects if asking fails before that.
    const authorizationUrl = await attempt.authorizationUrl;
    return {
      ...provider,
      connectionId,
      state: "awaiting_authorization",
      authorizationUrl,
      pollAfterMs: POLL_MS,
    };
  }

  function start(member: Member, providerId: string): Promise<ManagedConnectionView> {
    const standIn = offeredStandIn(providerId);
    if (!standIn) throw new ApiError(409, MCP_PROVIDER_NOT_CONFIGURED);
    const key = keyOf(member, providerId);
    // A consent that no view has picked up yet counts as under way too, so a repeated start
    // returns the same attempt. Only a refused one is replaced.
    const isUnderWay = attempts.has(key) && attempts.get(key)?.isAllowed !== false;
    if (!isUnderWay && !serverOf(member, providerId)) {
      const url = Promise.withResolvers<string>();
      const controller = new AbortController();
      const attempt: Attempt = { connectionId: newId(), authorizationUrl: url.promise, controller };
      attempts.set(key, attempt);
      // Ends the asking on a disconnect or after 10 * 60,000 ms, ten minutes, whichever comes
      // first.
      const signal = AbortSignal.any([controller.signal, AbortSignal.timeout(CONSENT_TIMEOUT_MS)]);
      // Not awaited, since the member needs the page's URL before they can answer. The callback
      // delivers the code early; the promise settles with the answer.
      askForConsent(standIn.name, (code) => url.resolve(standIn.pageOf(code)), signal).then(
        (isAllowed) => (attempt.isAllowed = isAllowed),
        (failure: unknown) => {
          attempts.delete(key);
          // Has no effect once the code has come, as the promise is settled by then.
          url.reject(failure);
        },
      );
    }
    return viewOf(member, providerId);
  }

  // Matches the id of the attempt or, without one, of the stored server. Both are looked up for
  // this member alone, so somebody else's connection id is denied.
  function providerOf(member: Member, connectionId: string): string {
    const standIn = STAND_INS.find(
      ({ id }) =>
        (attempts.get(keyOf(member, id))?.connectionId ?? serverOf(member, id)?.id) === connectionId,
    );
    if (!standIn) throw serverDenied();
    return standIn.id;
  }

  function disconnect(member: Member, providerId: string): void {
    attempts.get(keyOf(member, providerId))?.controller.abort();
    attempts.delete(keyOf(member, providerId));
    const server = serverOf(member, providerId);
    // The version is passed in double quotes, as an HTTP entity tag is written: 3 becomes "3".
    if (server) archiveServer(plane, member, server.id, `"${server.version}"`);
  }

  return {
    list: (member: Member) =>
      Promise.all(
        MCP_MANAGED_PROVIDERS.filter(({ authentication }) => authentication === "oauth").map(({ id }) =>
          viewOf(member, id),
        ),
      ),
    // `id` is a provider id for "start" but a connection id for "poll" and "disconnect". A wrong
    // role or operation throws at once instead of giving a rejected promise.
    operate(member: Member, id: string, operation: string) {
      if (!canConfigurePersonalMcp(member.role)) throw serverDenied();
      if (operation === "start") return start(member, id);
      if (operation === "poll") return viewOf(member, providerOf(member, id));
      if (operation !== "disconnect") throw serverInvalid();
      return disconnect(member, providerOf(member, id));
    },
  };
}
