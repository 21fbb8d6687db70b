/*
 * Sends a request through a local proxy that never replies, then moves the clock ten hours on and
 * reports the sleep, upon which the waiting request must fail.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { noticeSleep } from "@corvane/client-sdk/async/sleep.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serverFetch } from "./serverFetch.ts";

test("after the computer has slept, a call doesn't wait on its dead connection", async () => {
  const proxy = createServer().listen(0, "127.0.0.1");
  await once(proxy, "listening");
  vi.stubEnv("http_proxy", `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  // The clock alone is faked; real timers and sockets must go on working.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    proxy.close();
  });
  const answer = serverFetch("http://connector.example/mcp");
  // Either event shows that the request is already waiting at the proxy.
  const [, socket] = await Promise.race([once(proxy, "connect"), once(proxy, "request")]);
  onTestFinished(() => void socket.destroy?.());
  vi.setSystemTime(Date.now() + 10 * 3_600_000);
  noticeSleep();
  await expect(answer).rejects.toThrow("fetch failed");
});
