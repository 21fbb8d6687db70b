/*
 * Installs a bundled MCP server script, proves that it starts and lists tools, and registers it
 * through the context. The script is compared with its manifest and copied into the connection's
 * directory, and the handshake runs against that copy. Registration comes after the handshake, so
 * a script that fails it gets no record. Signing out archives the record by the server id that the
 * install saved.
 */
import type { ChildProcess } from "node:child_process";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { TRAIN_CATALOG_ID } from "@corvane/client-sdk/connectors/catalog.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { problemOf } from "@corvane/mcp/channel.ts";
import { McpClient } from "@corvane/mcp/client.ts";
import { stdioChannel } from "@corvane/mcp/stdioChannel.ts";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import { startGuardedChild } from "../../../processes/guardedChild.ts";
import { EMPTY_TOOLS, fail, INSTALL_FAILED, INSTALL_INTEGRITY } from "../codes.ts";
import { stopChild } from "../command.ts";
import { scriptEnvironment } from "../environment.ts";
import type { ManagedInstallTask } from "../installTask.ts";
import { scriptServer, type Connected, type ProviderContext } from "../provider.ts";
import { TRAIN_VERSION } from "../release.ts";

const HANDSHAKE_TIMEOUT_MS = 45_000;
const CLIENT = { clientInfo: { name: "corvane", version: "0.2.9" }, maxBytes: 2 * 1024 * 1024 };

/** The railway-ticket MCP server: a packaged script with a record in the control plane, and no account. */
export function trainProvider(context: ProviderContext) {
  // Runs the script as a child process, asks it for its tools and closes the client whether or not
  // that worked. A script that answers with an empty list fails too.
  async function verifyTrain(script: string, task: ManagedInstallTask): Promise<void> {
    // Kept outside start so that the error handler can see whether a process came up; a failed
    // spawn leaves pid undefined.
    let child: ChildProcess | undefined;
    const start = () =>
      (child = startGuardedChild(context.nodeExecutable, [script], scriptEnvironment(context.environment)));
    const client = new McpClient(stdioChannel(start, stopChild), CLIENT);
    // One limit of 45 seconds covers the connection and the listing together, and cancelling the
    // task ends either of them.
    const signal = AbortSignal.any([task.signal, AbortSignal.timeout(HANDSHAKE_TIMEOUT_MS)]);
    const listing = await client
      .connect(signal)
      .then(() => client.request("tools/list", {}, signal))
      .catch((failure: unknown) => {
        // A process that started but then timed out or dropped the connection gets a code of its
        // own. Other failures, a failed spawn among them, count as a failed install.
        const isSilent = child?.pid !== undefined && ["TIMEOUT", "CONNECTION"].includes(problemOf(failure));
        fail(isSilent ? "RUDUZOROR_MCP_VERIFICATION_FAILED" : INSTALL_FAILED);
      })
      .finally(() => client.close());
    const tools = valueAt(listing, "tools");
    if (!Array.isArray(tools) || tools.length === 0) fail(EMPTY_TOOLS);
  }

  return {
    async install(task: ManagedInstallTask): Promise<void> {
      const bundle = path.join(context.resources, "12306");
      const manifest = parseJson(await readFile(path.join(bundle, "manifest.json"), "utf8"));
      // Read once: the same bytes are hashed, compared and written, so a change to the bundle in
      // between can't slip past the check.
      const script = await readFile(path.join(bundle, "index.mjs"));
      const sha256 = sha256Bytes(script);
      if (manifest === undefined) fail(INSTALL_FAILED);
      if (valueAt(manifest, "version") !== TRAIN_VERSION || valueAt(manifest, "sha256") !== sha256)
        fail(INSTALL_INTEGRITY);
      const executable = path.join(task.files.directory, "index.mjs");
      await writeFileAtomically(executable, script);
      await task.save({ state: "verifying" });
      await verifyTrain(executable, task);
      // Stops a task cancelled during the handshake before it creates a record.
      task.signal.throwIfAborted();
      const serverId = await context.registerTrain(task.owner);
      // The cancellation may have come while the registration was running, after the check above.
      // The new record is then archived again.
      if (task.signal.aborted) await context.archiveTrain(task.owner, serverId);
      await task.save({ state: "connected", serverId, executable, sha256 });
    },

    resolve: (script: string) => scriptServer(context, TRAIN_CATALOG_ID, [script]),

    async signOut({ owner, state }: Connected): Promise<void> {
      // Without a saved server id there is no record to archive.
      if (state.serverId) await context.archiveTrain(owner, state.serverId);
    },
  };
}
