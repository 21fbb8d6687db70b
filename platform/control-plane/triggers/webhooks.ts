/*
 * Issues webhook credentials, takes in the calls made with them and keeps the deliveries for
 * listing and replay. A call is read, authenticated by its token and perhaps a signature, admitted
 * by the trigger's owner and then stored and fired in one transaction. The owner's work runs in a
 * transaction nested in that one, so a refusal undoes the work but leaves the delivery with its
 * failure code. Replays take the same path from the stored text.
 */
import { createHmac, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { SAMPLE_DELIVERY_KEY } from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { WEBHOOK_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { ApiError, type ControlPlane, type RawRoutes } from "../module.ts";
import { bearerToken } from "../server/access.ts";
import { readContent } from "../server/readContent.ts";
import { fragment } from "../storage/fragments.ts";
import type { NumberedPageRequest } from "../storage/paging.ts";
import { field, recordTable, type RecordMetadata } from "../storage/records.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";
import {
  triggerOwners,
  type DeliverySearch,
  type Trigger,
  type WebhookCredential,
  type WebhookDelivery,
} from "./services.ts";

/**
 * The primary key allows one webhook for a trigger, which lets a new credential replace the old.
 * The unique token hash lets a call be matched to at most one row.
 */
export const webhooksMigration = `
  CREATE TABLE webhooks (
    trigger_type TEXT NOT NULL,
    trigger_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    token_hash TEXT NOT NULL UNIQUE,
    sealed_signing_secret TEXT,
    PRIMARY KEY (trigger_type, trigger_id)
  ) STRICT;
  CREATE INDEX webhooks_of_workspace ON webhooks (workspace_id)`;

const MAX_BODY_BYTES = 1024 * 1024;
/** How far the clocks of sender and receiver may differ. An older call may be a recorded one. */
const MAX_CLOCK_SKEW_MS = 5 * 60_000;
/**
 * Thirty days. It also limits how long a repetition is recognised: once the earlier delivery is
 * deleted, the same key counts as new.
 */
const RETENTION_MS = 30 * 24 * 60 * 60_000;

export const deliveryTable = recordTable<Omit<WebhookDelivery, keyof RecordMetadata>>({
  name: "webhook_deliveries",
  aggregateType: "webhook_delivery",
  notFoundCode: "WEBHOOK_DELIVERY_NOT_FOUND",
  // Names the trigger alone, so the text of a delivery doesn't travel with its events.
  event: ({ triggerType, triggerId }) => ({ payload: { triggerType, triggerId } }),
});

/** Bodies are long, so neither a list nor the clean-up may read those that it leaves out. */
export const deliveryIndexes = `
  DROP INDEX webhook_deliveries_by_triggerId_deliveryKey;
  ${deliveryTable.createIndex("triggerId", "triggerType")};
  ${deliveryTable.createIndex("triggerId", "triggerType", "deliveryKey")};
  CREATE INDEX webhook_deliveries_by_age ON webhook_deliveries (data ->> '$.createdAt')`;

/**
 * Sealing and opening both pass this text, so its form has to stay the same for secrets that are
 * already stored.
 */
const sealContext = ({ type, id }: Pick<Trigger, "type" | "id">) => `webhook:${type}:${id}`;

export function issueWebhook(
  plane: ControlPlane,
  trigger: Trigger,
  { signed }: { readonly signed: boolean },
): WebhookCredential {
  const token = newToken(WEBHOOK_TOKEN_PREFIX);
  const signingSecret = signed ? newToken(WEBHOOK_TOKEN_PREFIX) : undefined;
  // Sealed and not hashed as the token is, because checking a signature needs the secret itself.
  const sealed = signingSecret === undefined ? null : sealSecret(plane, sealContext(trigger), signingSecret);
  // Replaces the row of the same trigger, so the earlier token and signing secret stop working at
  // once. Just the token's hash is stored, which is why the token can't be shown again later.
  plane.sql.run`INSERT OR REPLACE INTO webhooks
    VALUES (${trigger.type}, ${trigger.id}, ${trigger.workspaceId}, ${hashOf(token)}, ${sealed})`;
  const issuedAt = new Date(plane.now()).toISOString();
  return { token, issuedAt, ...(signingSecret !== undefined && { signingSecret }) };
}

export const hasWebhook = ({ sql }: ControlPlane, { type, id }: Trigger): boolean =>
  sql.get`SELECT 1 FROM webhooks WHERE trigger_type = ${type} AND trigger_id = ${id}` !== undefined;

/**
 * Makes two separate deletions and opens no transaction itself: the caller has to, if they are to
 * succeed or fail together.
 */
export function removeWebhook({ sql }: ControlPlane, { type, id, workspaceId }: Trigger): void {
  sql.run`DELETE FROM webhooks WHERE trigger_type = ${type} AND trigger_id = ${id}`;
  sql.run`DELETE FROM webhook_deliveries
    WHERE workspace_id = ${workspaceId} AND data ->> '$.triggerId' = ${id} AND data ->> '$.triggerType' = ${type}`;
}

export function pruneDeliveries({ sql, now }: ControlPlane): void {
  // ISO times in UTC sort as text in the order of time, so they can be compared without being
  // parsed.
  const oldest = new Date(now() - RETENTION_MS).toISOString();
  sql.run`DELETE FROM webhook_deliveries WHERE data ->> '$.createdAt' < ${oldest}`;
}

/**
 * The search looks at the key and the body joined by a space, such as "1 hello", and distinguishes
 * capitals from small letters. A delivery without a key needs the ifnull: joined with NULL the
 * whole text would be NULL, and the row would never match.
 */
export const listDeliveries = (
  plane: ControlPlane,
  trigger: Trigger,
  page: NumberedPageRequest,
  search?: DeliverySearch,
) =>
  deliveryTable.pageByNumber(plane, trigger, page, {
    where: { triggerId: trigger.id, triggerType: trigger.type },
    filter: search
      ? fragment`${field("createdAt")} >= ${search.since}
          AND instr(ifnull(${field("deliveryKey")}, '') || ' ' || ${field("body")}, ${search.text}) > 0`
      : undefined,
    descending: true,
  });

const header = ({ headers }: IncomingMessage, name: string) => String(headers[name] ?? "");

/** The signature covers the delivery's key as well, so a recorded call can't be sent as another delivery. */
function requireSignature(request: IncomingMessage, secret: string, body: Buffer, now: number): void {
  const timestamp = header(request, "x-corvane-timestamp");
  // For key "1" and body "hello" at 2026-05-04T08:00:00Z the signed text is "1.1777881600.hello".
  // The body goes in as the bytes received, since decoding them first could change what is signed.
  const signed = `${header(request, "x-corvane-delivery")}.${timestamp}.`;
  const expected = `sha256=${createHmac("sha256", secret).update(signed).update(body).digest("hex")}`;
  const given = Buffer.from(header(request, "x-corvane-signature"));
  // The timestamp is in seconds, the clock in milliseconds. Text that isn't a number becomes NaN,
  // for which the comparison is false, so the call is refused.
  const isRecent = Math.abs(now - Number(timestamp) * 1000) <= MAX_CLOCK_SKEW_MS;
  // The lengths are compared first because timingSafeEqual throws on buffers of different length,
  // which would turn a wrong signature into an internal error.
  if (!isRecent || given.length !== expected.length || !timingSafeEqual(given, Buffer.from(expected)))
    throw new ApiError(401, "WEBHOOK_SIGNATURE_INVALID");
}

/** Finds the trigger that the call is for. Who calls proves it with the token, and a signed body if it has a secret. */
function authenticate(
  plane: ControlPlane,
  type: string,
  id: string | undefined,
  request: IncomingMessage,
  body: Buffer,
): Trigger {
  const row = plane.sql
    .get`SELECT trigger_id AS id, workspace_id AS workspaceId, sealed_signing_secret AS sealed
    FROM webhooks WHERE token_hash = ${hashOf(bearerToken(request))} AND trigger_type = ${type}` as
    | { id: string; workspaceId: string; sealed: string | null }
    | undefined;
  // Without an id in the path the row's id is compared with itself and passes. An unknown token
  // and a token of another trigger get the same answer, so the caller doesn't learn which it was.
  if (!row || row.id !== (id ?? row.id)) throw new ApiError(401, "WEBHOOK_TOKEN_INVALID");
  const trigger = { ...workspaceScopeOf(plane, row.workspaceId), type, id: row.id };
  if (row.sealed !== null) {
    const secret = openSecret(plane, sealContext(trigger), row.sealed);
    requireSignature(request, secret, body, plane.now());
  }
  return trigger;
}

/** Returns why the owner refused, if it did. Any other failure undoes the caller's transaction. */
function fire(
  plane: ControlPlane,
  trigger: Trigger,
  { id: deliveryId, contentType, body }: WebhookDelivery,
): ApiError | undefined {
  const owner = plane.services(triggerOwners).find(({ type }) => type === trigger.type);
  try {
    // A transaction of its own inside the caller's: when the owner refuses, its writes are undone,
    // while the delivery recorded outside it stays.
    plane.transaction(() => owner?.fire(trigger, { kind: "WEBHOOK", deliveryId, contentType, body }));
    return undefined;
  } catch (failure) {
    if (failure instanceof ApiError) return failure;
    throw failure;
  }
}

function attempt(plane: ControlPlane, trigger: Trigger, delivery: WebhookDelivery, replayCount: number) {
  const refusal = fire(plane, trigger, delivery);
  const failureCode = refusal?.message ?? null;
  // A first attempt that succeeds needs no write, since the delivery was created with no failure
  // and a count of zero. Otherwise the text is written too, because a repeated key may have
  // brought another one.
  if (replayCount > 0 || failureCode !== null) {
    const write = { id: delivery.id, tag: null, eventType: "WebhookDeliveryProcessed" };
    const { contentType, body } = delivery;
    deliveryTable.update(plane, trigger, write, { contentType, body, failureCode, replayCount });
  }
  return refusal;
}

export function replayDelivery(
  plane: ControlPlane,
  trigger: Trigger,
  deliveryId: string,
  mayRepeat: (delivery: WebhookDelivery) => boolean = () => true,
): void {
  // The refusal is returned and not thrown in here: throwing would roll back the failure code and
  // the count that were just recorded. It is thrown once they are committed.
  const { refusal } = plane.transaction(() => {
    const delivery = deliveryTable.get(plane, trigger, deliveryId);
    // The lookup covers the workspace, so a delivery of a neighbouring trigger is found as well.
    // It is answered as if it didn't exist.
    if (delivery.triggerId !== trigger.id || delivery.triggerType !== trigger.type)
      throw new ApiError(404, "WEBHOOK_DELIVERY_NOT_FOUND");
    if (!mayRepeat(delivery)) throw new ApiError(403, "WEBHOOK_DELIVERY_ACCESS_DENIED");
    return { refusal: attempt(plane, trigger, delivery, delivery.replayCount + 1) };
  });
  if (refusal) throw refusal;
}

/**
 * A sender repeats a call whose response it missed: what has been accepted under the same key fires only once. Another
 * text is no repetition. It takes the place of one that was refused.
 */
function receive(plane: ControlPlane, trigger: Trigger, request: IncomingMessage, content: Buffer): string {
  const key = header(request, "x-corvane-delivery");
  // A call without a key, or with the one from the samples, is stored with null. It is never
  // looked up as a repetition, so each such call fires.
  const deliveryKey = key === "" || key === SAMPLE_DELIVERY_KEY ? null : key;
  const { id, refusal } = plane.transaction(() => {
    const where = { triggerId: trigger.id, triggerType: trigger.type, deliveryKey };
    const [earlier] = deliveryKey === null ? [] : deliveryTable.list(plane, trigger, { where }, 1);
    const given = { contentType: header(request, "content-type"), body: content.toString() };
    // True just for an earlier delivery that was accepted. With none the left side is undefined,
    // and with a refused one it is a code, so both go on to fire.
    if (earlier?.failureCode === null) {
      if (earlier.body !== given.body) throw new ApiError(409, "IDEMPOTENCY_KEY_CONFLICT");
      return { id: earlier.id };
    }
    // A refused delivery keeps its id and takes the new text. If "no" was refused under key "2",
    // then "yes" under "2" fires with that id and brings its count from 0 to 1.
    const delivery = earlier
      ? { ...earlier, ...given }
      : deliveryTable.create(plane, trigger, "WebhookDeliveryReceived", {
          ...where,
          ...given,
          failureCode: null,
          replayCount: 0,
        });
    return {
      id: delivery.id,
      refusal: attempt(plane, trigger, delivery, earlier ? earlier.replayCount + 1 : 0),
    };
  });
  // Thrown after the transaction, as in a replay, so the sender gets the refusal and the delivery
  // remains listed.
  if (refusal) throw refusal;
  return id;
}

export function webhookRoutes(plane: ControlPlane): RawRoutes {
  const owners = plane
    .services(triggerOwners)
    .flatMap(({ type, webhookPath: path }) => (path ? [{ type, path }] : []));
  return Object.fromEntries(
    owners.map(({ type, path }) => [
      `POST ${path}`,
      async (url, request, response) => {
        // Takes one path segment after the owner's path: "/a" gives "a". The bare path gives no id
        // and goes on, while "/a/b" doesn't match and ends as 404.
        const [, id] = /^\/([^/]+)$/.exec(url.pathname.slice(path.length)) ?? [];
        if (id === undefined && url.pathname !== path) throw new ApiError(404, "ROUTE_NOT_FOUND");
        // Read before the caller is known, because the signature covers the body. The size limit
        // therefore also holds for callers without a valid token.
        const body = await readContent(request, MAX_BODY_BYTES);
        const trigger = authenticate(plane, type, id, request, body);
        const owner = plane.services(triggerOwners).find((each) => each.type === type);
        owner?.admit?.(trigger, request.socket.remoteAddress ?? "");
        const deliveryId = receive(plane, trigger, request, body);
        // Sent once the delivery and the owner's work are committed, so a sender that gets a 202
        // needn't call again.
        response.writeHead(202, { "Content-Type": "application/json" }).end(JSON.stringify({ deliveryId }));
      },
    ]),
  ) satisfies RawRoutes;
}
