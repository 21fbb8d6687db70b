/** The two routes that pages in the user's own browser call. */
import type { IncomingMessage, ServerResponse } from "node:http";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import {
  hasLoopbackHost,
  readRequestBody,
  respond,
  respondJson,
  type BridgeOptions,
  type KnowledgeBrowser,
} from "./exchange.ts";

const MAX_KNOWLEDGE_BODY_BYTES = 282 * 1024 * 1024;
/** Any website can send this much, whereas a file needs a ticket. */
const MAX_UNCHECKED_BYTES = 64 * 1024;
const KNOWLEDGE_UNAVAILABLE = "sourceBridgeUnavailable";
/**
 * Failure messages that a page may see as they are. Others, such as a JSON syntax error or the
 * error for a body that is too large, reach it as sourceBridgeUnavailable.
 */
const KNOWLEDGE_FAILURE_CODE =
  /^(?:DESENSITIZATION_[A-Z_]+|(?:source|upload)[A-Za-z]+|previewExpired|invalidInput|accessDenied)$/;

/**
 * A page that posts JSON to another origin makes the browser ask first with OPTIONS, and these
 * headers are the answer to that.
 */
const PREFLIGHT = { "Access-Control-Allow-Methods": "POST", "Access-Control-Allow-Headers": "Content-Type" };

/**
 * Called before the later answers, so that the page can read refusals too. The allowed origin
 * varies by request, hence Vary, which keeps a cache from giving one site's answer to another.
 */
function allowOrigin(response: ServerResponse, origin: string): void {
  response.setHeader("Access-Control-Allow-Origin", origin);
  response.setHeader("Vary", "Origin");
  response.setHeader("Cache-Control", "no-store");
}

export async function activateDesktopWindow(
  request: IncomingMessage,
  response: ServerResponse,
  { activation }: BridgeOptions,
): Promise<void> {
  const { origin, "content-type": contentType } = request.headers;
  // Without an activation setting the route is closed. The comparison covers scheme, host and port
  // together.
  if (!activation || origin !== new URL(activation.appUrl).origin || !hasLoopbackHost(request)) {
    return respond(response, 403);
  }
  allowOrigin(response, origin);
  if (request.method === "OPTIONS") return respond(response, 204, PREFLIGHT);
  // The type must match exactly: "application/json; charset=utf-8" is refused here, although
  // forwardKnowledge takes it.
  if (request.method !== "POST" || contentType !== "application/json") return respond(response, 405);
  // Two bytes is the length of "{}", the one body that is accepted.
  if ((await readRequestBody(request, 2)).toString() !== "{}") return respond(response, 400);
  await activation.showWindow();
  respondJson(response, 200, { application: "corvane", activated: true });
}

/**
 * One queue for the whole module, so large bodies from different sites wait for each other. Small
 * ones don't pass through it.
 */
const takeTurns = createSerialQueue();

interface ReceivedBody {
  readonly start: Buffer;
  /** Reads what hasn't arrived yet. Absent when there is nothing more. */
  readonly rest?: () => Promise<Buffer>;
}

/**
 * Reads until the body ends or passes 64 KiB. With two chunks of 40 KiB, the first leaves the
 * count below the mark and the second brings it to 80 KiB, so reading pauses and the remainder is
 * left to rest.
 */
async function receiveStart(request: IncomingMessage): Promise<ReceivedBody> {
  // Both reads share this iterator, so rest goes on with the chunk after the last one taken.
  const chunks = request.iterator({ destroyOnReturn: false }) as AsyncIterator<Buffer>;
  const parts: Buffer[] = [];
  let length = 0;
  const read = async (isEnough: () => boolean, limit: number) => {
    while (!isEnough()) {
      const { done, value } = await chunks.next();
      if (done) return true;
      // Counted across both reads and before the chunk is kept, so the limit holds for the body as
      // a whole.
      length += value.length;
      if (length > limit) throw new Error("DESKTOP_CONTROL_PLANE_BRIDGE_BODY_TOO_LARGE");
      parts.push(value);
    }
    return false;
  };
  const isWhole = await read(() => length > MAX_UNCHECKED_BYTES, MAX_KNOWLEDGE_BODY_BYTES);
  const start = Buffer.concat(parts);
  if (isWhole) return { start };
  return {
    start,
    async rest() {
      await read(() => false, MAX_KNOWLEDGE_BODY_BYTES);
      // Emptying the list lets go of the separate chunks once they are joined. A second call
      // wouldn't get these bytes again, so call it once.
      return Buffer.concat(parts.splice(0));
    },
  };
}

/** The fields before the payload, which is last and may be a whole file. */
function fieldsBeforePayload(start: Buffer): unknown {
  // In latin1 each byte is one character, so a UTF-8 character cut off at the end of the start
  // does no harm, and the fields can be turned back into their exact bytes. They may not contain
  // braces, and at least one must come before the payload.
  const [, fields] = /^(\s*\{[^{}]*),\s*"payload"\s*:/.exec(start.toString("latin1")) ?? [];
  if (fields === undefined) throw new Error("sourceBridgeDenied");
  // The match stops before the comma, so the brace completes the object: from {"a":1,"payload":
  // comes {"a":1}.
  return JSON.parse(`${Buffer.from(fields, "latin1").toString()}}`);
}

/** A website without a valid ticket can't make the host hold a large body, and those with one take turns. */
async function handleKnowledge(
  request: IncomingMessage,
  handle: KnowledgeBrowser,
  origin: string,
): Promise<unknown> {
  const { start, rest } = await receiveStart(request);
  if (!rest) return handle(JSON.parse(start.toString()), origin);
  const fields = fieldsBeforePayload(start);
  // The remainder is read when the handler asks for it, which lets the handler refuse on the
  // fields alone. A small body is instead passed whole, without this third argument.
  return takeTurns(() =>
    handle(fields, origin, async () => valueAt(JSON.parse((await rest()).toString()), "payload")),
  );
}

/** Any origin may call: the handler redeems the request's ticket, together with the origin, at the control plane. */
export async function forwardKnowledge(
  request: IncomingMessage,
  response: ServerResponse,
  { knowledgeBrowser }: BridgeOptions,
): Promise<void> {
  const { origin, "content-type": contentType } = request.headers;
  // Browsers send the word "null" for pages without an origin of their own, such as sandboxed
  // frames, and it can't identify a site.
  if (!origin || origin === "null" || !hasLoopbackHost(request)) return respond(response, 403);
  allowOrigin(response, origin);
  if (request.method === "OPTIONS") {
    // Some browsers ask for this permission before a public page may call an address on the user's
    // own computer.
    return respond(response, 204, { ...PREFLIGHT, "Access-Control-Allow-Private-Network": "true" });
  }
  if (request.method !== "POST" || !contentType?.startsWith("application/json"))
    return respond(response, 405);
  try {
    if (!knowledgeBrowser) throw new Error(KNOWLEDGE_UNAVAILABLE);
    // Refuses early by the declared length. Without that header the comparison with NaN is false,
    // and the count in receiveStart sets the limit.
    if (Number(request.headers["content-length"]) > MAX_KNOWLEDGE_BODY_BYTES) throw new Error("invalidInput");
    respondJson(response, 200, await handleKnowledge(request, knowledgeBrowser, origin));
  } catch (failure) {
    const isKnown = failure instanceof Error && KNOWLEDGE_FAILURE_CODE.test(failure.message);
    respondJson(response, 422, { code: isKnown ? failure.message : KNOWLEDGE_UNAVAILABLE });
  }
}
