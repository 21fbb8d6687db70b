import { randomUUID } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { LocalMcpProviderId } from "@corvane/client-sdk/connectors/managed.ts";
import { withStandInPage } from "@corvane/client-sdk/connectors/standInPages.ts";
import { afterAll, beforeAll, onTestFinished, vi } from "vitest";
import { buildManagedConnectors } from "../../../../../scripts/managedConnectors.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { executeFile } from "../../../processes/programs.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { ManagedLocalConnectors } from "../connectors.ts";
import type { ManagedOptions } from "../options.ts";
import { withStandInPackages } from "../standIns.ts";
import { connectionFiles, type ManagedConnectionState } from "../state.ts";

export const owner = {
  tenantId: randomUUID(),
  workspaceId: randomUUID(),
  actorId: randomUUID(),
  locale: "en-US",
};

/**
 * The check is repeated as long as it throws or rejects. Returning false would count as success,
 * so a condition that isn't met yet has to throw.
 */
export const eventually = <Value>(check: () => Value | Promise<Value>) =>
  vi.waitFor(check, { timeout: 50_000, interval: 20 });

export async function answerConsent(url: string, answer = "allow"): Promise<void> {
  // Reading the body to its end waits for the whole answer. The status isn't examined.
  await (await fetch(`${withStandInPage(url)}/${answer}`, { method: "POST" })).text();
}

/** Builds the real resources once for a test file. By default, the user allows whatever is asked. */
export function managedConnectorsFixture() {
  // Set by beforeAll, so the returned function can't be used while tests are still being
  // collected.
  let built: string;
  beforeAll(async () => {
    built = await mkdtemp(path.join(tmpdir(), "corvane-"));
    await buildManagedConnectors(built);
  });
  afterAll(() => rm(built, { recursive: true, force: true }));

  return async function startConnectors(change: Partial<ManagedOptions> = {}) {
    // The default root contains a space and an apostrophe, which makes tests fail if a path is
    // quoted wrongly in a script or command. Passing the root of an earlier start lets a second
    // manager find the first one's connections.
    const defaults = {
      root: change.root ?? path.join(await temporaryFolder(), "it's here"),
      resources: built,
      nodeExecutable: process.execPath,
      platformKey: "darwin-arm64",
      environment: process.env,
      fetchImpl: vi.fn(
        withStandInPackages(change.resources ?? built, () => Promise.reject(new Error("offline"))),
      ),
      openExternal: vi.fn(answerConsent),
      closeAuthorization: vi.fn(),
      authorizationVerified: vi.fn(),
      authorizationCompleted: vi.fn(),
      registerTrain: async () => "train-server",
      archiveTrain: vi.fn(async () => undefined),
      reportFailure: vi.fn(),
    };
    // Overrides come last, so a test can replace a single callback and keep the other defaults.
    const options = { ...defaults, ...change };
    const connectors = new ManagedLocalConnectors(options);
    // This hook needs a running test, so connectors must be started inside one.
    onTestFinished(() => connectors.dispose());
    // Has to match connectionsFolder: the three ids in this order, joined by colons and hashed.
    // Otherwise the helpers below would look in a folder that the manager doesn't use.
    const digest = sha256Bytes(`${owner.tenantId}:${owner.workspaceId}:${owner.actorId}`);
    const filesOf = (id: LocalMcpProviderId) => connectionFiles(path.join(options.root, digest, id));
    const stateOf = async (id: LocalMcpProviderId) =>
      JSON.parse(await readFile(filesOf(id).state, "utf8")) as ManagedConnectionState;
    // The whole file is read, merged and written back, so a change that the manager makes in
    // between is lost. Use it once the connection has settled.
    const editState = async (id: LocalMcpProviderId, fields: Partial<ManagedConnectionState>) =>
      writeFile(filesOf(id).state, JSON.stringify({ ...(await stateOf(id)), ...fields }));

    return {
      connectors,
      options,
      filesOf,
      stateOf,
      editState,

      /** Starts the install, and returns the view once it has failed or reached the state. */
      install: async (providerId: LocalMcpProviderId, until = "connected") => {
        const id = (await connectors.start(owner, providerId)).connectionId!;
        return eventually(async () => {
          const view = await connectors.poll(owner, id);
          // Throwing keeps the polling going. A failed connection is returned at once, so the test
          // sees its error code instead of waiting 50 seconds.
          if (view.state !== until && view.state !== "failed") throw new Error(view.state);
          return { ...view, id };
        });
      },

      /** Makes a shell script the connection's verified tool. */
      replaceTool: async (id: LocalMcpProviderId, commands: string) => {
        // A fresh name for each script leaves the previously installed tool untouched.
        const [executable, script] = [
          path.join(filesOf(id).directory, randomUUID()),
          `#!/bin/sh\n${commands}\n`,
        ];
        await writeFile(executable, script, { mode: 0o700 });
        // The digest is taken from the same text that was written, so verifyFile accepts the
        // script. The state is changed last, when the file it names already exists.
        await editState(id, { executable, sha256: sha256Bytes(script) });
      },

      /** What the wrapper prints, or its refusal. */
      invoke: (id: LocalMcpProviderId, ...args: string[]) =>
        executeFile(process.execPath, [filesOf(id).wrapper, ...args]).then(
          ({ stdout }) => stdout.trim(),
          ({ stderr }: { stderr: string }) => stderr.trim(),
        ),
    };
  };
}
