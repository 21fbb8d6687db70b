/*
 * Runs a command-line tool under limits on time and output, and passes the authorisation URLs it
 * prints to a callback. Lines from both streams are searched, and each new URL joins a promise
 * chain. The first failure is kept as the problem and ends the wait for the tool; the runner then
 * stops the child, lets the callbacks settle and fails with that code. Otherwise the exit status
 * decides between the output and an error.
 */
import type { ChildProcess } from "node:child_process";
import { isSafeMcpAuthorizationUrl } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import { mcpProblemCode } from "@corvane/client-sdk/connectors/failures.ts";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { NOT_STARTED, startGuardedChild } from "../../processes/guardedChild.ts";
import { stopProcessTree } from "../../processes/stopTree.ts";
import {
  AUTH_REQUIRED,
  AUTHORIZATION_OPEN_FAILED,
  fail,
  INSTALL_FAILED,
  INSTALL_INTERRUPTED,
  INSTALL_TIMEOUT,
} from "./codes.ts";

const DEFAULT_TIMEOUT_MS = 30_000;
const STOP_WAIT_MS = 2_000;
/**
 * Standard output and standard error count together; exactly 524,288 bytes still pass.
 */
const MAX_OUTPUT_BYTES = 512 * 1024;

// oxlint-disable-next-line no-control-regex
const TERMINAL_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g;
// oxlint-disable-next-line no-control-regex
const HTTPS_URL = /https:\/\/[^\s"<>\\\u001b]+/g;
/** The complete address comes first: the base page lacks the session's parameters. */
const URL_FIELDS = ["verification_uri_complete", "verification_url", "verification_uri"];

export function managedAuthorizationUrls(line: string): string[] {
  if (!line.includes("https:")) return [];
  // A sequence around JSON would make it unreadable, and one inside an address would cut it short.
  const text = line.replace(TERMINAL_SEQUENCE, "").trim();
  const event = parseJson(text);
  const named = URL_FIELDS.map((field) => valueAt(event, field))
    .filter(isString)
    .find(isSafeMcpAuthorizationUrl);
  // An accepted named field is returned alone, so a help link on the same line is not presented as
  // well.
  return named ? [named] : (text.match(HTTPS_URL) ?? []).filter(isSafeMcpAuthorizationUrl);
}

export interface CommandOptions {
  readonly timeoutMs?: number;
  /** Added to the allow-listed variables. */
  readonly environment?: Environment;
  /** Called once for each authorisation URL that the tool prints, one call at a time. */
  readonly onUrl?: (url: string) => Promise<void>;
  readonly signal?: AbortSignal;
}

/** Runs a tool to its end, and returns its standard output. */
export type RunCommand = (
  executable: string,
  args: readonly string[],
  options?: CommandOptions,
) => Promise<string>;

/** A disconnect waits for this, so a tool that ignores the request is killed. */
export const stopChild = (child: ChildProcess) => stopProcessTree(child, STOP_WAIT_MS);

export const commandRunner =
  (inherited: Environment): RunCommand =>
  async (executable, args, { timeoutMs = DEFAULT_TIMEOUT_MS, environment, onUrl, signal } = {}) => {
    if (signal?.aborted) fail(INSTALL_INTERRUPTED);
    const child = startGuardedChild(executable, args, { ...inherited, ...environment });
    // Settles once, with the exit status or with the null from stop, whichever comes first.
    const ended = Promise.withResolvers<number | null>();
    const seenUrls = new Set<string>();
    let presented = Promise.resolve();
    let problem: string | undefined;
    let output = "";
    let bytes = 0;

    function stop(code: string): void {
      // The first code wins, because stopping the child can cause further events that would hide
      // the reason.
      problem ??= code;
      ended.resolve(null);
    }

    function takeLine(line: string): void {
      for (const url of onUrl ? managedAuthorizationUrls(line) : []) {
        if (seenUrls.has(url)) continue;
        // Noted before the callback runs, so a repeat that is printed meanwhile is skipped.
        seenUrls.add(url);
        // The problem is looked at when a URL's turn comes, so those still queued are dropped
        // after a failure. The catch keeps the chain from rejecting, which the later await relies
        // on.
        presented = presented
          .then(() => (problem ? undefined : onUrl?.(url)))
          .catch((failure: unknown) => stop(mcpProblemCode(failure, AUTHORIZATION_OPEN_FAILED)));
      }
    }

    const interrupt = () => stop(INSTALL_INTERRUPTED);
    const timer = setTimeout(stop, timeoutMs, INSTALL_TIMEOUT);
    signal?.addEventListener("abort", interrupt);
    // The close event follows the end of both streams, so the output is complete and the last line
    // has been taken.
    child.on("error", () => stop(INSTALL_FAILED)).on("close", ended.resolve);
    // A tool that asks for input reads the end at once instead of waiting. Without the handler, a
    // write error on a closed pipe would be uncaught.
    child.stdin.on("error", () => undefined).end();
    for (const stream of [child.stdout, child.stderr]) {
      const lines = new LineSplitter();
      // Decoding as utf8 holds back a character split between chunks; the rest is a last line
      // without a break.
      stream.setEncoding("utf8").on("end", () => takeLine(lines.rest));
      stream.on("data", (text: string) => {
        bytes += Buffer.byteLength(text);
        if (bytes > MAX_OUTPUT_BYTES) return stop(INSTALL_FAILED);
        if (stream === child.stdout) output += text;
        lines.append(text);
        for (let line = lines.next(); line !== undefined; line = lines.next()) takeLine(line);
      });
    }

    const status = await ended.promise;
    clearTimeout(timer);
    // After stop the wait is over although the process may still be running.
    if (problem) await stopChild(child);
    // A callback that is still under way would write the state after the install has ended.
    await presented;
    signal?.removeEventListener("abort", interrupt);
    for (const stream of [child.stdout, child.stderr]) stream.destroy();
    // Comes after the callbacks, since one that fails after the tool's own end sets the problem
    // only then.
    if (problem) fail(problem);
    // Must come before the last check, which would take these statuses for a tool that asks for a
    // sign-in.
    if (NOT_STARTED.includes(status)) fail(INSTALL_FAILED);
    return status === 0 ? output : fail(AUTH_REQUIRED);
  };
