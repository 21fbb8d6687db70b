/*
 * Runs HostThread against a real worker whose code startEcho writes into a temporary folder. Its
 * operations return a value, fail on a file or end the thread, so the tests cover the round trip
 * of parcels, the packing of failures and the restart after an exit.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { HostThread } from "./hostThread.ts";

type Echo = {
  echo: (value: unknown) => unknown;
  fail: (file: string) => never;
  crash: () => never;
};

async function startEcho(onNotification?: (notification: unknown) => void) {
  const folder = await temporaryFolder();
  const calls = pathToFileURL(path.join(import.meta.dirname, "calls.ts")).href;
  const text = `
    import { readFileSync } from "node:fs";
    import { serveCalls, notifyHost } from ${JSON.stringify(calls)};
    notifyHost("started");
    serveCalls({
      echo: (value) => value,
      fail: (file) => readFileSync(file),
      crash: () => process.exit(),
    });`;
  await writeFile(path.join(folder, "echo.thread.ts"), text);
  // No caller.ts is needed there: the constructor takes only its folder and its extension.
  return new HostThread<Echo>("echo", pathToFileURL(path.join(folder, "caller.ts")).href, onNotification);
}

test("values come back whole, however long their lists are", async () => {
  const notifications: unknown[] = [];
  const thread = await startEcho((notification) => notifications.push(notification));
  // One item is about 204 characters of JSON, so 5000 of them fill several parts of 128 KiB. JSON
  // escapes the lone surrogate, which plain UTF-8 would lose.
  const long = Array.from({ length: 5000 }, (_, index) => ({ index, text: "\ud800好\n".repeat(20) }));
  for (const value of [undefined, "text", [1, 2], long, { first: 1, long, short: [], last: null }]) {
    expect(await thread.call("echo", value)).toEqual(value);
  }
  expect(notifications).toEqual(["started"]);
});

test("failures keep their codes, and a thread that ended restarts", async () => {
  const thread = await startEcho();
  await expect(thread.call("fail", "/no/such/file")).rejects.toMatchObject({ code: "ENOENT" });
  // The expectation is attached before the next call, so that this rejection never goes unhandled.
  // Both calls reach the same worker and fail with it.
  const lost = expect(thread.call("crash")).rejects.toThrow("HOST_THREAD_ENDED");
  await expect(thread.call("echo", 1)).rejects.toThrow("HOST_THREAD_ENDED");
  await lost;
  expect(await thread.call("echo", 2)).toBe(2);
});
