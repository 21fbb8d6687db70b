import { afterEach, expect, test, vi } from "vitest";
import { DesktopHost } from "../lifecycle/host.ts";
import { productionErrorLog, reportProductionError } from "./errorReports.ts";

afterEach(() => void vi.useRealTimers());

test("an error is reported within the production log's bounds, and a slow report holds nobody up", async () => {
  vi.useFakeTimers();
  const host = new DesktopHost({} as never);
  const error = new Error("\u001bDismiss Eva (MODEL_REQUEST_REFUSED: HTTP 400)");
  error.stack = `Error: ${error.message}\n${"    at run (app.js:1)\n".repeat(18)}`;
  const report = () => reportProductionError(host, "workspace", "RUN_FAILED", error, "desktop://workbench");
  await report();

  const send = vi.fn<() => Promise<string>>(() => new Promise(() => undefined));
  host.provide(productionErrorLog, send);
  const reported = report();
  await vi.advanceTimersByTimeAsync(2000);
  await reported;
  expect(send).toHaveBeenCalledExactlyOnceWith("workspace", {
    level: "ERROR",
    errorCode: "RUN_FAILED",
    exceptionType: "Error",
    message: "MODEL_REQUEST_REFUSED, HTTP 400",
    stack: Array.from({ length: 16 }, () => "at run (app.js:1)"),
    route: "desktop://workbench",
  });
});
