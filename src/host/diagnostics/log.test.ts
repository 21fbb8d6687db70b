import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import {
  configureDesktopDiagnostics,
  desktopDiagnosticFile,
  persistDesktopDiagnostic,
  recordDesktopError,
  recordDesktopProcessGone,
  recordDesktopRealtimeFailure,
  recordDesktopRendererConsole,
  recordDesktopUpdateInstallFailure,
} from "./log.ts";

let root: string;

beforeAll(async () => {
  root = await mkdtemp(path.join(tmpdir(), "diagnostics-"));
  configureDesktopDiagnostics(root);
});

beforeEach(() => rm(path.join(root, "diagnostics"), { recursive: true, force: true }));

async function records(): Promise<Record<string, unknown>[]> {
  // Comes after everything that was recorded before.
  await persistDesktopDiagnostic({ end: true });
  const lines = (await readFile(desktopDiagnosticFile() ?? "", "utf8")).trimEnd().split("\n");
  return lines.slice(0, -1).map((line) => JSON.parse(line));
}

const error = (code: string, message: string, rest: object = {}) =>
  expect.objectContaining({
    code,
    surface: "desktop",
    failure: expect.objectContaining({ message }),
    ...rest,
  });

test("each failure is one record, with what support needs to know of it", async () => {
  recordDesktopError("A_FAILED", new Error("A_CODE"), { route: "a:b" });
  recordDesktopProcessGone("GONE", { reason: "crashed", exitCode: -1 }, "/work");
  const event = { stage: "verify", version: "2.0.0", durationMs: 5, reason: "UPDATE_X" };
  await recordDesktopUpdateInstallFailure(event, "1.0.0", "copy");
  expect(await records()).toEqual([
    error("A_FAILED", "A_CODE", { context: { route: "a:b" } }),
    error("GONE", "crashed", {
      context: { route: "/work" },
      processExit: { reason: "crashed", exitCode: -1, exitCodeHex: "0xffffffff" },
    }),
    error("DESKTOP_UPDATE_INSTALL_FAILED", "UPDATE_X", {
      updateInstall: {
        stage: "verify",
        step: "copy",
        currentVersion: "1.0.0",
        targetVersion: "2.0.0",
        durationMs: 5,
      },
    }),
  ]);
});

test("a page's console shows as far as it warns, without its secrets", async () => {
  recordDesktopRendererConsole(1, "quiet");
  recordDesktopRendererConsole(2, `{"clientSecret":"hunter2"} Bearer abc.def`);
  recordDesktopRendererConsole(3, "x".repeat(3000));
  const [warning, failure, ...others] = await records();
  expect(JSON.stringify(warning)).not.toMatch(/hunter2|abc\.def/);
  expect(failure).toEqual(error("DESKTOP_RENDERER_CONSOLE_ERROR", "x".repeat(2000)));
  expect(others).toEqual([]);
});

test("a degraded connection logs why, as far as that is safe", async () => {
  const state = { transport: "sse", attempt: 2, reason: "the ticket was abc" } as const;
  const diagnostic = { code: "REALTIME_SSE_503", stage: "sse_connect", transport: "sse" } as const;
  await recordDesktopRealtimeFailure("w", { ...state, kind: "online" });
  await recordDesktopRealtimeFailure("w", {
    ...state,
    kind: "fallback",
    diagnostic: { ...diagnostic, ticket: "t" } as never,
  });
  await recordDesktopRealtimeFailure("w", { ...state, kind: "degraded", diagnostic });
  expect(await records()).toEqual([
    error("DESKTOP_REALTIME_FALLBACK", "REALTIME_REASON_UNAVAILABLE", {
      realtime: { transport: "sse", attempt: 2 },
    }),
    error("DESKTOP_REALTIME_DEGRADED", "REALTIME_SSE_503", {
      realtime: { transport: "sse", attempt: 2, diagnostic },
    }),
  ]);
});

test("what nobody caught is recorded, and ends the process only where it would anyway", async () => {
  const script = `
    import * as log from ${JSON.stringify(new URL("log.ts", import.meta.url))};
    log.configureDesktopDiagnostics(${JSON.stringify(root)});
    Promise.reject(new Error("FORGOTTEN"));
    setImmediate(async () => {
      await log.persistDesktopDiagnostic({ code: "GOES_ON" });
      setImmediate(() => { throw new Error("THROWN"); });
    });
  `;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: "ignore" });
  const [exitCode] = await once(child, "exit");
  expect(exitCode).not.toBe(0);
  expect(await records()).toEqual([
    error("DESKTOP_UNHANDLED_REJECTION", "FORGOTTEN"),
    { code: "GOES_ON" },
    error("DESKTOP_UNCAUGHT_EXCEPTION", "THROWN"),
  ]);
});
