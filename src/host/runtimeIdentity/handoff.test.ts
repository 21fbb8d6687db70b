import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { connect } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import type { RuntimeHandoffEnvironment } from "@corvane/client-sdk/runtimeIdentity/handoff.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { withRequesterRuntimeCredentialHandoff, type RuntimeHandoffOptions } from "./handoff.ts";

const ID = randomUUID();
const binding = {
  tenantId: ID,
  workspaceId: ID,
  actorId: ID,
  logicalRuntimeId: ID,
  registrationId: ID,
  processBootId: ID,
  credentialGeneration: 3,
};
const input = { serverUrl: "http://127.0.0.1:9", credential: "c".repeat(43), totalSlots: 1024, ...binding };
const PID = 42;

const socketPath = (environment: RuntimeHandoffEnvironment) =>
  environment.CORVANE_RUNTIME_HANDOFF_ENDPOINT.replace(/^(?:unix|pipe):/, "");

const requestOf = (environment: RuntimeHandoffEnvironment, change = {}) =>
  JSON.stringify({
    schemaVersion: 2,
    nonce: environment.CORVANE_RUNTIME_HANDOFF_NONCE,
    pid: PID,
    ...JSON.parse(environment.CORVANE_RUNTIME_HANDOFF_BINDING),
    ...change,
  });

/** What the desktop answers; empty when it hangs up. */
const ask = (environment: RuntimeHandoffEnvironment, request = `${requestOf(environment)}\n`) =>
  text(connect(socketPath(environment)).end(request)).catch(() => "");

async function handOff<Result>(
  launch: (environment: RuntimeHandoffEnvironment) => Promise<Result>,
  options: RuntimeHandoffOptions = {},
  change = {},
) {
  const temporaryDirectory = await temporaryFolder();
  const verifyPeer = async (pid: number) => pid === PID;
  try {
    return await withRequesterRuntimeCredentialHandoff({ ...input, ...change }, launch, {
      platform: process.platform === "win32" ? "win32" : "darwin",
      temporaryDirectory,
      verifyPeer,
      ...options,
    });
  } finally {
    expect(readdirSync(temporaryDirectory)).toEqual([]);
  }
}

test("the first reader gets the credential over a private socket, and nobody after it", async () => {
  const [first, ...others] = await handOff(async (environment) => {
    expect(JSON.stringify(environment)).not.toContain(input.credential);
    const socket = socketPath(environment);
    expectMode(socket, 0o600);
    expectMode(path.dirname(socket), 0o700);
    const longest = `${requestOf(environment).padEnd(16_383)}\n`;
    return [...(await Promise.all([ask(environment, longest), ask(environment)])), await ask(environment)];
  });
  expect(Object.entries(JSON.parse(first!))).toEqual(
    Object.entries({
      schemaVersion: 2,
      nonce: expect.any(String),
      expiresAtEpochMilliseconds: expect.any(Number),
      ...input,
    }),
  );
  expect(others).toEqual(["", ""]);
});

test.each<[string, (request: (change?: object) => string) => string, string]>([
  ["a wrong nonce", (request) => `${request({ nonce: "n".repeat(43) })}\n`, "REQUEST_INVALID"],
  ["another registration", (request) => `${request({ registrationId: randomUUID() })}\n`, "REQUEST_INVALID"],
  ["another process", (request) => `${request({ pid: PID + 1 })}\n`, "REQUEST_INVALID"],
  ["a further key", (request) => `${request({ extra: 1 })}\n`, "REQUEST_INVALID"],
  ["two lines", (request) => `${request()}\n${request()}\n`, "REQUEST_INVALID"],
  ["too many bytes", (request) => `${request().padEnd(16_384)}\n`, "REQUEST_TOO_LARGE"],
  ["no line end", (request) => request(), "REQUEST_INCOMPLETE"],
  ["no JSON", () => "hello\n", "FAILED"],
])("a request with %s gets nothing", async (_name, build, code) => {
  let answer: Promise<string> | undefined;
  const launch = (environment: RuntimeHandoffEnvironment) =>
    (answer = ask(
      environment,
      build((change) => requestOf(environment, change)),
    ));
  await expect(handOff(launch)).rejects.toThrow(`DESKTOP_RUNTIME_HANDOFF_${code}`);
  expect(await answer).toBe("");
});

test("the deadline applies to the peer's request, not to the launch", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const expire = () => vi.advanceTimersByTimeAsync(10_000).then(() => "launched");
  await expect(handOff(expire)).rejects.toThrow("DESKTOP_RUNTIME_HANDOFF_TIMEOUT");
  expect(await handOff((environment) => ask(environment).then(expire))).toBe("launched");
});

test("bad input, an unsupported platform and a failed launch leave no endpoint", async () => {
  const launch = () => Promise.reject(new Error("SPAWN_FAILED"));
  const further = { ...input, registrationId: randomUUID() };
  await expect(handOff(launch, {}, { additionalRegistrations: [further] })).rejects.toThrow("SPAWN_FAILED");
  await expect(handOff(launch, { platform: "linux" })).rejects.toThrow("PLATFORM_UNSUPPORTED");
  for (const change of [
    { serverUrl: "http://user@127.0.0.1" },
    { additionalRegistrations: [input] },
    { additionalRegistrations: [{ ...further, serverUrl: "http://127.0.0.1:10" }] },
  ]) {
    await expect(handOff(launch, {}, change)).rejects.toThrow("DESKTOP_RUNTIME_HANDOFF_INPUT_INVALID");
  }
});
