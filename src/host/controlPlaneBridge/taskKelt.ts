/*
 * Answers a task's tool call over HTTP. The request passes a check of its form, is parsed into a
 * TaskCall, and needs an approval if it can write. Then the control plane is asked which actor and
 * attempt it belongs to, and the host's taskKelt port runs the tool for that actor. The port also
 * gets a callback that repeats this question while the tool is at work. A failure at any step is
 * thrown and becomes a status and a code in one place at the end.
 */
import { createHash, timingSafeEqual } from "node:crypto";
import type { KeltToolName } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { BRIDGE_TOKEN_HEADER, KELT_APPROVAL_HEADER } from "@corvane/client-sdk/hostProgram/bridge.ts";
import {
  isOneOf,
  isRecord,
  isString,
  parseJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { respond, respondCode, type ControlPlaneExchange } from "./exchange.ts";

/**
 * Through here a task that the host program runs uses the office platform with its member's login. A write
 * needs a person's approval of exactly this request.
 */

const AUTHORIZE_TIMEOUT_MS = 10_000;

const TOOLS: readonly KeltToolName[] = ["kelt_session_status", "kelt_authorize", "kelt_api_request"];

/**
 * The codes here match the pattern that invokeTaskKelt lets through; a code of another shape would
 * reach the caller as HOST_UNAVAILABLE.
 */
const REQUEST_INVALID = "OSTREL_KELT_REQUEST_INVALID";
const SCOPE_DENIED = "OSTREL_KELT_TASK_SCOPE_DENIED";
const HOST_UNAVAILABLE = "OSTREL_KELT_TASK_HOST_UNAVAILABLE";

/**
 * A refusal that chooses its own HTTP status. A plain Error is answered with 422 instead.
 */
class Refused extends Error {
  readonly status: number;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

interface TaskCall {
  readonly name: KeltToolName;
  readonly input: ValueRecord;
  readonly locale: string | undefined;
  /** As it came: the approval is bound to these characters. */
  readonly text: string;
}

/**
 * The body is JSON whose `request` is itself JSON in a string. It is parsed a second time here,
 * while its exact characters are kept for the digest.
 */
function readCall(body: Buffer): TaskCall {
  const { name, request: text, locale } = JSON.parse(body.toString()) as ValueRecord;
  if (!isString(text)) throw new Refused(400, REQUEST_INVALID);
  const input: unknown = JSON.parse(text);
  const hasLocale = locale === undefined || isString(locale);
  if (!isOneOf(name, TOOLS) || !isRecord(input) || !hasLocale) throw new Refused(400, REQUEST_INVALID);
  // A task never chooses the site that its member signs in to.
  if (name === "kelt_authorize" && input["baseUrl"] !== undefined) throw new Refused(403, SCOPE_DENIED);
  return { name, input, locale, text };
}

/**
 * Session status and authorization pass without approval; an API request does so only if its
 * provider's check calls it read-only or its validated method is GET.
 */
async function isReadOnly({ name, input }: TaskCall): Promise<boolean> {
  if (name !== "kelt_api_request") return true;
  const { ostrelCliReadOnly, validateKeltApiInput } =
    await import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts");
  if (input["provider"] === "ostrel-work-cli") return ostrelCliReadOnly(input, true);
  return validateKeltApiInput(input).method === "GET";
}

/**
 * The lengths are compared first because timingSafeEqual throws on buffers of different length. An
 * empty expected value matches nothing, so an absent header cannot pass for it.
 */
function equals(given: string | undefined, expected: string): boolean {
  const [one, other] = [Buffer.from(given ?? ""), Buffer.from(expected)];
  return expected !== "" && one.length === other.length && timingSafeEqual(one, other);
}

function requireApproval({ request, options }: ControlPlaneExchange, { input, text }: TaskCall): void {
  const header = (name: string) => request.headers[name] as string | undefined;
  const isFromHost = equals(header(BRIDGE_TOKEN_HEADER), options.taskBridgeToken);
  // Spacing counts: `{"a":1}` and `{ "a": 1 }` mean the same but have different digests, so an
  // approval of one does not cover the other.
  const digest = createHash("sha256").update(text).digest("hex");
  if (!isFromHost || !equals(header(KELT_APPROVAL_HEADER), digest))
    throw new Refused(403, "OSTREL_KELT_TASK_WRITE_APPROVAL_REQUIRED");
  if (!isString(input["applicationId"])) throw new Refused(400, REQUEST_INVALID);
}

interface TaskIdentity {
  readonly actorId: string;
  readonly attemptId: string;
}

const isTaskId = (value: unknown): value is string => isString(value) && /^[0-9a-f-]{36}$/.test(value);

async function authorize({ url, headers, options, signal }: ControlPlaneExchange): Promise<TaskIdentity> {
  // The question goes to the same resource as the call, with only the suffix changed. A redirect
  // is not followed: it comes back as a response that is not ok, and is refused.
  const response = await options.fetcher(url.href.replace(/:invoke$/, ":authorize"), {
    method: "POST",
    headers: { Authorization: headers.get("authorization") ?? "" },
    redirect: "manual",
    credentials: "omit",
    signal: AbortSignal.any([signal, AbortSignal.timeout(AUTHORIZE_TIMEOUT_MS)]),
  });
  if (!response.ok) {
    // Nobody reads this body, so it is cancelled to let go of the connection.
    await response.body?.cancel();
    throw new Error(SCOPE_DENIED);
  }
  const scope = parseJson(await response.text());
  if (!isRecord(scope)) throw new Error(HOST_UNAVAILABLE);
  // The path begins with a slash, so the first part is empty: `/a/b/t1/c/w1` gives t1 at index 3
  // and w1 at index 5. The scope in the answer must name the same two.
  const [, , , tenantId, , workspaceId] = url.pathname.split("/");
  const { actorId, attemptId } = scope;
  const isOfPath = scope["tenantId"] === tenantId && scope["workspaceId"] === workspaceId;
  if (!isOfPath || !isTaskId(actorId) || !isTaskId(attemptId)) throw new Error(SCOPE_DENIED);
  return { actorId, attemptId };
}

async function invoke(exchange: ControlPlaneExchange): Promise<unknown> {
  const call = readCall(exchange.body);
  // The approval is checked before anything goes over the network, so an unapproved write costs no
  // request.
  if (!(await isReadOnly(call))) requireApproval(exchange, call);
  const task = await authorize(exchange);
  const { taskKelt } = exchange.options;
  if (!taskKelt) throw new Refused(503, HOST_UNAVAILABLE);
  // The answer must still name the actor and attempt that the call began with; a valid answer for
  // another attempt is refused too.
  const reauthorize = async () => {
    const { actorId, attemptId } = await authorize(exchange);
    if (actorId !== task.actorId || attemptId !== task.attemptId) throw new Error(SCOPE_DENIED);
  };
  const workspaceId = exchange.url.pathname.split("/")[5] ?? "";
  return taskKelt(workspaceId, task.actorId, call.name, call.input, call.locale, reauthorize);
}

export async function invokeTaskKelt(exchange: ControlPlaneExchange): Promise<void> {
  const { request, response, method, headers } = exchange;
  // Browsers send an Origin with a POST, so a web page's request fails here. The content type must
  // match exactly, without a charset.
  const isWellFormed =
    method === "POST" &&
    request.headers.origin === undefined &&
    headers.get("content-type") === "application/json" &&
    headers.has("authorization");
  if (!isWellFormed) return respondCode(response, 400, REQUEST_INVALID);
  try {
    const result = JSON.stringify(await invoke(exchange));
    respond(response, 200, { "Content-Type": "application/json", "Cache-Control": "no-store" }, result);
  } catch (failure) {
    // Only a message that is a code of this family is passed on. Others, such as a JSON syntax
    // error, are replaced, since their text may quote the input.
    const code = failure instanceof Error && /^OSTREL_KELT_[A-Z_]+$/.test(failure.message) && failure.message;
    respondCode(response, failure instanceof Refused ? failure.status : 422, code || HOST_UNAVAILABLE);
  }
}
