import { afterEach, expect, test, vi } from "vitest";
import type { RequestSender } from "../../../platform/desktop-shell/index.ts";
import { createFileSelectionDiagnosticHandler, createHomeDiagnosticHandler } from "./pageMessages.ts";

const page = () => ({ window: {} }) as RequestSender;
const selection = {
  operationId: "0b5a7d1c-9d0e-4a11-8b22-0123456789ab",
  source: "skill-file",
  phase: "dialog",
  outcome: "started",
  durationMs: 0,
};

afterEach(() => vi.useRealTimers());

test("a page tells of its file dialogs sixty times a minute at most", () => {
  vi.useFakeTimers();
  const report = vi.fn();
  const listener = createFileSelectionDiagnosticHandler(report);
  const [first, second] = [page(), page()];
  for (const other of [{ source: "companion-memory" }, { phase: "read" }, { path: "/home/ann" }]) {
    listener({ ...selection, ...other }, first);
  }
  expect(report).not.toHaveBeenCalled();
  for (let count = 0; count < 61; count += 1) listener(selection, first);
  expect(report).toHaveBeenCalledTimes(60);
  listener(selection, second);
  vi.advanceTimersByTime(60_000);
  listener(selection, first);
  expect(report).toHaveBeenCalledTimes(62);
});

test("the Today home tells what its projection knows, in texts that cannot hold the host up", () => {
  const report = vi.fn(() => {
    throw new Error("ignored");
  });
  const project = vi.fn((value: unknown) => (value === "known" ? { kind: "home" } : undefined));
  const listener = createHomeDiagnosticHandler(project, report);
  const longest = JSON.stringify("x".repeat(16 * 1024 - 2));
  for (const payload of ['"known"', '"other"', "{", { kind: "home" }, longest, `${longest} `]) {
    listener(payload, page());
  }
  expect(report.mock.calls).toEqual([[{ kind: "home" }]]);
  expect(project).toHaveBeenCalledTimes(3);
});
