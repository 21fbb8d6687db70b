/*
 * Runs main.ts as a child process and tests it from outside, over HTTP and by the way it exits.
 * Closing the child's standard input plays the part of a parent that goes away. One test hands the
 * data and port from one process to the next; the other passes connections to the child over IPC
 * and expects it to report data it can't use.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, onTestFinished, test } from "vitest";
import { databaseFile } from "./storage/database.ts";

const program = path.join(import.meta.dirname, "main.ts");

function dataFolder(): string {
  const data = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  return data;
}

async function freePort(): Promise<number> {
  // Port 0 lets the system choose a free one. It is read before the server closes, as a closed
  // server has no address.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

test("it exits with its parent, and another one with the same data takes its place", async () => {
  const data = dataFolder();
  const port = await freePort();
  const client = createControlPlaneClient({ baseUrl: `http://127.0.0.1:${port}`, surface: "test" });
  const start = () => {
    const child = spawn(process.execPath, [program, "--data", data, "--port", String(port)], {
      stdio: ["pipe", "inherit", "inherit"],
    });
    // For a child that a failed expectation left running.
    onTestFinished(() => void child.kill("SIGKILL"));
    return child;
  };
  /** Until it listens. */
  const requestCode = async () => {
    for (;;) {
      const request = { email: "lin@example.com", clientFingerprint: "desktop-1" };
      // A failed request becomes a wait of 50 ms that yields undefined, so the loop tries again
      // until the test times out.
      const challenge = await client.requestEmailCodeV1(request).catch(() => delay(50));
      if (challenge) return challenge;
    }
  };

  const first = start();
  const { challengeId } = await requestCode();
  // Starts while the first still holds the port and the data, and has to outlast it.
  const second = start();
  first.stdin.end();
  // Code 0 and no signal: it ended by itself and wasn't killed.
  expect(await once(first, "exit")).toEqual([0, null]);
  // Answered by the second process, as the first has exited.
  expect((await requestCode()).challengeId).not.toBe(challengeId);
  second.stdin.destroy();
  await once(second, "exit");
});

test("the application learns that a newer version has written the data", async () => {
  const data = dataFolder();
  const database = new DatabaseSync(databaseFile(data));
  // Records a migration of the login module that this program doesn't know, before the child first
  // opens the file.
  database.exec(`CREATE TABLE migrations (module TEXT, name TEXT);
    INSERT INTO migrations VALUES ('login', 'of a later release')`);
  database.close();
  // The fourth entry opens the IPC channel that `child.send` and the "message" event need. No port
  // is given, since connections arrive through that channel.
  const child = spawn(process.execPath, [program, "--data", data], {
    stdio: ["pipe", "ignore", "ignore", "ipc"],
  });
  onTestFinished(() => void child.kill("SIGKILL"));
  // Paused, so that this process reads nothing of the request and the child gets it from the first
  // byte.
  const front = createServer({ pauseOnConnect: true }, (connection) => {
    child.send("connection", connection);
  });
  onTestFinished(() => void front.close());
  await once(front.listen(0, "127.0.0.1"), "listening");
  // The child reports this before a request has been made; the second element is the handle, of
  // which there is none.
  expect(await once(child, "message")).toEqual(["next", undefined]);

  const { port } = front.address() as AddressInfo;
  const client = createControlPlaneClient({ baseUrl: `http://127.0.0.1:${port}`, surface: "test" });
  const request = { email: "lin@example.com", clientFingerprint: "desktop-1" };
  // The child still answers, so the client learns the reason instead of losing the connection.
  await expect(client.requestEmailCodeV1(request)).rejects.toThrow("CONTROL_PLANE_OUTDATED");
  child.stdin?.end();
  expect(await once(child, "exit")).toEqual([0, null]);
});
