import { MODEL_FAILURE_CODES } from "../modelProviders/modelFailures.ts";
import { isOneOf, isString } from "../validation/values.ts";

/** What the desktop shell puts before the message of a failed request. */
const SHELL_PREFIX = /^(?:Error: )?Error invoking remote method '[^']*': (?:Error: )?/;

/** A code, alone or with a detail after a colon or in brackets. */
const LEADING_CODE = /^([A-Z][A-Z0-9_]+)(?:$|:| \[)/;

/** A field of any failure; failures may be anything, even what throws when it is looked at. */
export function failureField(failure: unknown, key: string): unknown {
  if (typeof failure !== "object" || failure === null) return undefined;
  try {
    return (failure as Record<string, unknown>)[key];
  } catch {
    return undefined;
  }
}

/** The failure and the causes behind it, each once and no more than so many. */
export function failureChain(failure: unknown, maximum = 5): unknown[] {
  const chain: unknown[] = [];
  let next = failure;
  while (next !== undefined && next !== null && chain.length < maximum && !chain.includes(next)) {
    chain.push(next);
    next = failureField(next, "cause");
  }
  return chain;
}

/** What a failure says, as it came: its code, or else its message, or else itself. */
export function failureText(failure: unknown): string {
  const texts = [failureField(failure, "code"), failureField(failure, "message"), failure];
  const text = texts.find((each) => typeof each === "string") ?? "";
  return text.replace(SHELL_PREFIX, "");
}

/** The stable code that a failure carries, whichever side of a request it was caught on. */
export function failureCode(failure: unknown): string | undefined {
  return LEADING_CODE.exec(failureText(failure))?.[1];
}

/** Whether the workspace's rules forbid it, so that no later attempt would help. */
export const isForbiddenByRules = (failure: unknown): boolean =>
  /^GOVERNANCE_(?:ACTION_DENIED|APPROVAL_REQUIRED)$/.test(failureCode(failure) ?? "");

/** Whether this computer's disk has no room, as the system says it or a database. */
export const isDiskFullFailure = (failure: unknown): boolean =>
  /\b(?:ENOSPC|EDQUOT)\b|database or disk is full/.test(failureText(failure));

/** A code of ours stands first. What stands elsewhere may be a name that somebody has written in capitals. */
const FIRST_CODE = /^[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+(?=$|:|,| \[)/;
const KNOWN_CODES =
  /\b(?:HTTP [1-5]\d\d|E(?:ACCES|AGAIN|BUSY|CONNABORTED|CONNREFUSED|CONNRESET|EXIST|HOSTUNREACH|IO|ISDIR|MFILE|NETUNREACH|NOENT|NOSPC|NOTDIR|NOTEMPTY|NOTFOUND|PERM|PIPE|ROFS|TIMEDOUT))\b/g;

/**
 * What of a failure's text the program or a system has put there, and nobody's content. Providers and parsers quote what
 * they were given, so all other words may be a member's. Of a list of codes it gives all.
 */
export function codesIn(text: string): string[] {
  const own = text.replace(SHELL_PREFIX, "");
  const ofModel = own.match(/\bMODEL_[A-Z_]+\b/g)?.filter((code) => isOneOf(code, MODEL_FAILURE_CODES)) ?? [];
  const ofSystem = own.match(KNOWN_CODES) ?? [];
  return [...new Set([FIRST_CODE.exec(own)?.[0], ...ofModel, ...ofSystem])].filter(isString);
}
