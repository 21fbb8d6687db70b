import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, onTestFinished, test } from "vitest";

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

test("it exits with its parent, and another one with the same data takes its place", async () => {
  const data = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  const port = await freePort();
  const client = createControlPlaneClient({ baseUrl: `http://127.0.0.1:${port}`, surface: "test" });
  const start = () => {
    const program = path.join(import.meta.dirname, "main.ts");
    const child = spawn(process.execPath, [program, "--data", data, "--port", String(port)], {
      stdio: ["pipe", "inherit", "inherit"],
    });
    onTestFinished(() => void child.kill("SIGKILL"));
    return child;
  };
  /** Until it listens. */
  const requestCode = async () => {
    for (;;) {
      const request = { email: "lin@example.com", clientFingerprint: "desktop-1" };
      const challenge = await client.requestEmailCodeV1(request).catch(() => delay(50));
      if (challenge) return challenge;
    }
  };

  const first = start();
  const { challengeId } = await requestCode();
  const second = start();
  first.stdin.end();
  expect(await once(first, "exit")).toEqual([0, null]);
  expect((await requestCode()).challengeId).not.toBe(challengeId);
  second.stdin.destroy();
  await once(second, "exit");
});
