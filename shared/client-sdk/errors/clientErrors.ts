import { clientDiagnostics } from "./clientTelemetry.ts";
import { codesIn, failureChain, failureField, failureText } from "./failures.ts";
import { createClientUuid } from "../validation/identifiers.ts";
import { isSecretName, redactSecrets } from "../text/redaction.ts";
import { isFilledText, isRecord, textOf } from "../validation/values.ts";

const MAXIMUM_MESSAGE = 2000;
const MAXIMUM_LINE = 512;
const MAXIMUM_FRAMES = 20;
/** With the whole path of its file. */
const MAXIMUM_FRAME = 4096;
const MAXIMUM_CONTEXT_FIELDS = 32;

export interface ClientFailureSummary {
  readonly type: string;
  readonly message: string;
  readonly stack: readonly string[];
}

/** One failure as it is reported and as it stands in the diagnostics log. */
export interface ClientErrorEvent {
  readonly schemaVersion: 1;
  readonly eventId: string;
  readonly occurredAt: string;
  readonly surface: string;
  readonly kind: "client.error";
  readonly code: string;
  readonly serverTraceId?: string;
  readonly status?: number;
  /** All of the failure's text that is certainly nobody's content. Only this may be read by others. */
  readonly codes: readonly string[];
  readonly failure: ClientFailureSummary;
  readonly context: Readonly<Record<string, string | number | boolean>>;
}

export interface ClientErrorOptions {
  /** Where the failure was met: "page", unless the caller says otherwise. */
  readonly surface?: string;
  readonly context?: () => unknown;
  readonly onEvent?: (event: ClientErrorEvent) => unknown;
}

/** An address, or the path of a file: in quotes, or with blanks as long as words with slashes follow. */
const PLACE =
  /\b(?:https?|wss?):\/\/[^\s"'`<>]+|(["'`])(?:file:|[a-z]:[\\/]|\\\\|~?\/)[^"'`\r\n]*\1|(?<![\w.<-])(?:file:|[a-z]:[\\/]|\\\\|~?\/(?=[^\s/]))[^\s"'`()]*(?: [^\s"'`()\\/]*[\\/][^\s"'`()]*)*/gi;

/**
 * URLs lose their query, files their names: those are the user's. Only in a stack, which
 * names the program's own files, the last part stays.
 */
function withoutPlaces(text: string, isStack: boolean): string {
  return text.replace(PLACE, (place: string, quote = "") => {
    if (/^(?:http|ws)/i.test(place)) return place.replace(/[?#].*$/, "").replace(/\/\/[^/]*@/, "//");
    return isStack ? (place.split(/[\\/]/).at(-1) ?? "") : `${quote}[PATH]${quote}`;
  });
}

/** Secrets go first: a cut could leave a part of one that nothing recognises. */
const sanitize = (text: string, maximum: number, isStack = false) =>
  withoutPlaces(redactSecrets(text).slice(0, 2 * maximum), isStack).slice(0, maximum);

const filledText = (failure: unknown, ...keys: readonly string[]) =>
  keys.map((key) => failureField(failure, key)).find(isFilledText);

const FRAME =
  /^(?:at \S.*\((?:.*:\d+|<anonymous>|native|index \d+)\)|(?:at (?:async )?)?\S+:\d+|at (?:async )?(?:file:|[a-z]:[\\/]|\/).*:\d+:\d+|at <anonymous>)$/i;

/** A stack repeats the message, whose lines are none of the program's own. */
export const framesIn = (lines: readonly string[]): string[] =>
  lines.map((line) => line.trim()).filter((line) => line.length <= MAXIMUM_FRAME && FRAME.test(line));

function stackOf(stack: string, message: unknown): string[] {
  const start = typeof message === "string" ? stack.indexOf(message) : -1;
  const frames = framesIn((start < 0 ? stack : stack.slice(start + String(message).length)).split("\n"));
  return frames.slice(0, MAXIMUM_FRAMES).map((line) => sanitize(line, MAXIMUM_LINE, true));
}

/** The reportable part of any thrown value. */
export function describeClientFailure(failure: unknown): ClientFailureSummary {
  const stack = failureField(failure, "stack");
  // Errors of other windows are none of this one's, but have a stack as well.
  const isError = typeof stack === "string";
  const message =
    typeof failure === "string"
      ? failure
      : isError
        ? failureField(failure, "message")
        : filledText(failure, "detail", "message", "title");
  const name = isError ? filledText(failure, "name", "code") : filledText(failure, "code");
  return Object.freeze({
    type: normalize(name ?? (failure === null ? "null" : typeof failure)),
    message: sanitize(typeof message === "string" ? message : "未知客户端异常", MAXIMUM_MESSAGE),
    stack: Object.freeze(isError ? stackOf(stack, message) : []),
  });
}

const normalize = (name: string) => name.trim().replace(/\W+/g, "_").slice(0, 120);

function sanitizeContext(read: (() => unknown) | undefined): ClientErrorEvent["context"] {
  try {
    const context = read?.();
    if (!isRecord(context)) return {};
    const known = Object.entries(context).flatMap(([key, value]) => {
      if (isSecretName(key)) return [];
      if (typeof value === "string") return [[key, redactSecrets(value).slice(0, MAXIMUM_LINE)]];
      return typeof value === "boolean" || Number.isFinite(value) ? [[key, value]] : [];
    });
    return Object.fromEntries(known.slice(0, MAXIMUM_CONTEXT_FIELDS));
  } catch {
    return {};
  }
}

const isTraceId = textOf(/^[A-Za-z0-9-]{1,64}$/);
const isStatus = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 100 && (value as number) <= 599;

/** Makes the event that every error report is made of; it never fails, whatever the failure is. */
export function recordClientError(
  code: string,
  failure: unknown,
  { surface = "page", context, onEvent }: ClientErrorOptions = {},
): ClientErrorEvent {
  const chain = failureChain(failure);
  const serverTraceId = chain.map((each) => failureField(each, "traceId")).find(isTraceId);
  const status = chain.map((each) => failureField(each, "status")).find(isStatus);
  const event: ClientErrorEvent = {
    schemaVersion: 1,
    eventId: createClientUuid(),
    occurredAt: new Date().toISOString(),
    surface,
    kind: "client.error",
    code: normalize(code).toUpperCase() || "CLIENT_ERROR",
    ...(serverTraceId === undefined ? {} : { serverTraceId }),
    ...(status === undefined ? {} : { status }),
    codes: [
      ...new Set([
        ...chain.flatMap((each) => codesIn(failureText(each))),
        ...(status === undefined ? [] : [`HTTP ${status}`]),
      ]),
    ],
    failure: describeClientFailure(failure),
    context: sanitizeContext(context),
  };
  clientDiagnostics.record(event);
  try {
    onEvent?.(event);
  } catch {
    // A report that fails must not hide the failure itself.
  }
  return event;
}

/** Members' names could not be read. The page's error has little detail, so its cause is reported too. */
export function recordWorkspaceMemberReadFailure(failure: unknown, options?: ClientErrorOptions): void {
  const cause = failureChain(failure).at(-1);
  recordClientError("WORKSPACE_MEMBERS_READ_FAILED", failure, options);
  if (cause !== failure) recordClientError("WORKSPACE_MEMBERS_READ_CAUSE", cause, options);
}
