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

test("a page reports its file dialogs sixty times a minute at most", () => {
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

test("the Today home reports its operations' outcomes, in strings that cannot block the host", () => {
  const report = vi.fn(() => {
    throw new Error("ignored");
  });
  const event = {
    schemaVersion: 1,
    occurredAt: "2026-01-02T03:04:05.678Z",
    surface: "desktop",
    kind: "today-home.operation",
    viewId: selection.operationId,
    area: "brief",
    operation: "compose",
    outcome: "failed",
    durationMs: 5,
  };
  const text = JSON.stringify(event);
  const listener = createHomeDiagnosticHandler(report);
  const payloads = [text, text.padEnd(16 * 1024), text.padEnd(16 * 1024 + 1), `${text}}`, event, "null"];
  for (const payload of payloads) listener(payload, page());
  expect(report.mock.calls).toEqual([[event], [event]]);
});
