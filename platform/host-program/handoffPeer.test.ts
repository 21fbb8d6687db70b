/*
 * Starts the real program twice: as a worker that connects to a Unix socket, and as a verifier
 * that gets the accepted connection as its standard input. The verifier asks the system who is at
 * the other end and compares that with the process ID it was given. One connection comes from the
 * worker and one from the test itself, so that a wrong process ID and a wrong program are each
 * refused.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect, createServer, type Socket } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import {
  HANDOFF_PEER_COMMAND,
  WORKER_COMMAND,
  WORKER_VARIABLES,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { testId } from "@corvane/client-sdk/realtime/testing/events.ts";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../src/host/testing/temporaryFolder.ts";

const PROGRAM = path.join(import.meta.dirname, "main.ts");

/**
 * Resolves to the parsed answer, or to the error text if nothing was printed, so that callers can
 * compare refusals as plain values.
 */
async function verify(connection: Socket, pid: number | undefined) {
  const child = spawn(process.execPath, [PROGRAM, HANDOFF_PEER_COMMAND, String(pid)], {
    env: {},
    stdio: [connection, "pipe", "pipe"],
  });
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr)]);
  return output === "" ? errors.trim() : JSON.parse(output);
}

test.skipIf(process.platform === "win32")(
  "only the worker itself is confirmed as the hand-off's peer",
  async () => {
    const folder = await temporaryFolder();
    const address = path.join(folder, "handoff.sock");
    // Paused connections leave their bytes unread here, so the socket can be handed on to a child
    // process whole.
    const server = createServer({ pauseOnConnect: true }).listen(address);
    onTestFinished(() => void server.close());
    await once(server, "listening");
    // Has to be called in the same turn as the connecting side starts, or the event could pass
    // before anybody listens.
    const accept = async () => (await once(server, "connection"))[0] as Socket;

    const binding = {
      registrationId: testId(1),
      tenantId: testId(2),
      workspaceId: testId(3),
      actorId: testId(4),
      logicalRuntimeId: testId(5),
      processBootId: testId(6),
      credentialGeneration: 1,
    };
    const worker = spawn(process.execPath, [PROGRAM, WORKER_COMMAND], {
      env: {
        CORVANE_CONFIG_DIR: folder,
        [WORKER_VARIABLES.ownerPid]: String(process.pid),
        [WORKER_VARIABLES.handoffEndpoint]: `unix:${address}`,
        [WORKER_VARIABLES.handoffNonce]: "n".repeat(43),
        [WORKER_VARIABLES.handoffBinding]: JSON.stringify(binding),
      },
      stdio: "inherit",
    });
    // SIGKILL also ends a process that is stopped, as this one will be.
    onTestFinished(() => void worker.kill("SIGKILL"));
    const connection = await accept();
    // It would give up after ten seconds, which the verifier can take to start on a busy machine.
    worker.kill("SIGSTOP");
    onTestFinished(() => void connection.destroy());
    expect(await verify(connection, worker.pid)).toEqual({
      schemaVersion: 1,
      peerPid: worker.pid,
      platform: "macos",
      sameExecutable: true,
      sameUser: true,
    });
    // The worker is still the peer, so claiming the test's process ID fails on the first
    // comparison.
    expect(await verify(connection, process.pid)).toBe("RUNTIME_HANDOFF_PEER_DENIED");

    // Another program of the same user, which names itself truthfully.
    const own = connect(address);
    onTestFinished(() => void own.destroy());
    const foreign = await accept();
    onTestFinished(() => void foreign.destroy());
    // Process ID and user both match here. What differs is the script: the test runner's is not
    // the verifier's own.
    expect(await verify(foreign, process.pid)).toBe("RUNTIME_HANDOFF_PEER_DENIED");
  },
);
