/*
 * Starts the local control plane against a port file that points to another program, and checks
 * whom it accepts as its own. An idle Node process plays the application, and its end must also
 * end the control plane. Both tests set the instance's root in the environment first, because
 * `localControlPlane` is given nothing but the build.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Duplex } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { newestBuild } from "../scripts/builds.mjs";
import { localControlPlane } from "../scripts/controlPlane.mjs";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { killProcesses, processesWith } from "./support/application.ts";

test("the application gets a control plane of its own, which comes back when it dies and ends with the application", async () => {
  const folder = path.join(await temporaryFolder(), "control-plane");
  vi.stubEnv("CORVANE_DEV_INSTANCE_ROOT", path.dirname(folder));
  vi.stubEnv("CORVANE_DEV_API_URL", "");
  onTestFinished(() => void vi.unstubAllEnvs());

  // The port of the last start has gone to another program.
  const stranger = createServer((_request, response) => void response.end("{}")).listen(0, "127.0.0.1");
  onTestFinished(() => void stranger.close());
  await once(stranger, "listening");
  mkdirSync(folder);
  writeFileSync(path.join(folder, "port"), String((stranger.address() as AddressInfo).port));

  // The fourth entry opens a pipe as file descriptor 3. It closes when this process dies, even by
  // SIGKILL, and so can tell the control plane of its end.
  const application = spawn(process.execPath, ["-e", "setInterval(() => undefined, 1000)"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  onTestFinished(() => void application.kill("SIGKILL"));
  const started = await localControlPlane(newestBuild());
  await started?.runUntilEndOf(application.stdio[3] as Duplex);
  // It answers from the first moment, however long it takes to load.
  const ask = () => fetch(`${started?.environment.CORVANE_DEV_API_URL}/v1/data-folder`);
  expect(await (await ask()).json()).toBe(folder);
  // A second call must find the running control plane and give the same address and values, not
  // start another one.
  expect((await localControlPlane(newestBuild()))?.environment).toEqual(started?.environment);

  killProcesses(processesWith(folder));
  // Asks at the same address as before, so the control plane must come back on its old port.
  await vi.waitFor(async () => expect(await (await ask()).json()).toBe(folder));

  application.kill("SIGKILL");
  await vi.waitFor(() => expect(ask()).rejects.toThrow());
});

test("a program that only names the data's folder isn't taken for the control plane", async () => {
  const folder = path.join(await temporaryFolder(), "control-plane");
  vi.stubEnv("CORVANE_DEV_INSTANCE_ROOT", path.dirname(folder));
  vi.stubEnv("CORVANE_DEV_API_URL", "");
  onTestFinished(() => void vi.unstubAllEnvs());
  // Gives the very answer that the real one gives for its data folder. The test above starts past
  // a stranger that answers `{}`, but this one must lead to an error, as naming the folder doesn't
  // prove the key.
  const stranger = createServer((_request, response) => void response.end(JSON.stringify(folder)));
  onTestFinished(() => void stranger.close());
  await once(stranger.listen(0, "127.0.0.1"), "listening");
  mkdirSync(folder);
  writeFileSync(path.join(folder, "port"), String((stranger.address() as AddressInfo).port));

  await expect(localControlPlane(newestBuild())).rejects.toThrow("doesn't have its key");
});
