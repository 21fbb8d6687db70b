/*
 * Checks how codes, proxy failures and realtime diagnostics are read from failures of many shapes:
 * errors, plain objects, strings and chains of causes. Two helpers build the shapes that recur, a
 * message wrapped by a remote call and a cause at a chosen depth.
 */
import { expect, test } from "vitest";
import { failureCode } from "./failures.ts";
import { isProxyConnectionFailure } from "./proxyFailure.ts";
import { realtimeFailureDiagnostic, RealtimeFailureError } from "../realtime/realtimeFailure.ts";

/**
 * Electron wraps an error of the main process in such a message, so the code no longer stands at
 * its start.
 */
const remote = (message: string) => new Error(`Error invoking remote method 'workItems:get': ${message}`);
/**
 * A depth of 2 puts two outer errors around the cause.
 */
const causedBy = (depth: number, cause: unknown): unknown =>
  depth === 0 ? cause : new Error("OUTER", { cause: causedBy(depth - 1, cause) });

test("a code is found on whichever side of a request the failure is caught", () => {
  const found: readonly (readonly [failure: unknown, code: string | undefined])[] = [
    [new Error("WORK_DENIED"), "WORK_DENIED"],
    [remote("Error: WORK_DENIED"), "WORK_DENIED"],
    [remote("WORK_DENIED:404"), "WORK_DENIED"],
    [{ code: "WORK_DENIED", message: "Not yours." }, "WORK_DENIED"],
    ["WORK_DENIED", "WORK_DENIED"],
    [new TypeError("Cannot read it"), undefined],
    [null, undefined],
  ];
  for (const [failure, code] of found) expect(failureCode(failure)).toBe(code);
});

test("only a proxy that can't be reached is a proxy failure", () => {
  const unreachable = new Error("net::ERR_PROXY_CONNECTION_FAILED");
  // Fixes how far the search goes: a cause below four outer errors is found, one below five isn't.
  expect(isProxyConnectionFailure(causedBy(4, unreachable))).toBe(true);
  expect(isProxyConnectionFailure(causedBy(5, unreachable))).toBe(false);
  expect(isProxyConnectionFailure(remote("TypeError: ERR_TUNNEL_CONNECTION_FAILED"))).toBe(true);
  // A failure with a status doesn't count, even if its cause would.
  expect(isProxyConnectionFailure({ status: 502, cause: unreachable })).toBe(false);
  const loop: { cause?: unknown } = {};
  // A cause that is its own cause must not keep the search running forever.
  loop.cause = loop;
  expect(isProxyConnectionFailure(loop)).toBe(false);
});

test("a realtime failure is reported with its own diagnostic, or by its code and status", () => {
  const diagnose = (failure: unknown) => realtimeFailureDiagnostic(failure, "RT_UNKNOWN", "ticket", "sse");
  const known = { code: "RT_FRAME", stage: "frame_decode", transport: "websocket" } as const;
  // The error's own code and stage stay, but the caller's transport replaces "websocket".
  expect(diagnose(new RealtimeFailureError(known))).toEqual({ ...known, transport: "sse" });
  // The status is taken from the end of the code.
  expect(diagnose(new Error("REALTIME_SSE_503"))).toMatchObject({
    code: "REALTIME_SSE_503",
    httpStatus: 503,
  });
  // The message is a sentence, not a code, so the caller's code is used while the status is kept.
  const refused = Object.assign(new Error("No ticket for you"), { status: 403 });
  expect(diagnose(refused)).toEqual({
    code: "RT_UNKNOWN",
    stage: "ticket",
    transport: "sse",
    httpStatus: 403,
  });
  // 700 is no HTTP status, so it is left out.
  expect(diagnose({ status: 700 })).not.toHaveProperty("httpStatus");
});
