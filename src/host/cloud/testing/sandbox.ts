/*
 * Sets up a cloud sandbox gateway against a started test workspace, with a temporary folder for
 * its files. Tests steer it through the mutable desktop object and open task handles with
 * openTask. Clean-up is registered with the running test, so this must be called from inside one.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { ShellCloudSandboxGateway } from "../gateway.ts";

/** A gateway to a real control plane. A test may change who is signed in, and what the network does. */
export async function startSandbox() {
  const started = await startTestWorkspace();
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-cloud-"));
  const desktop = {
    identity: started.scope,
    // Gets the method and URL as one string, such as "GET" followed by the address. A replacement
    // may fail, delay or skip the send.
    network: (_request: string, send: () => Promise<Response>) => send(),
  };
  // Both callbacks read the desktop object when they are called, so a test can swap its fields
  // after the gateway exists.
  const gateway = new ShellCloudSandboxGateway(
    { baseUrl: started.plane.baseUrl(), resolve: async () => desktop.identity },
    folder,
    (url, init) => desktop.network(`${init?.method ?? "GET"} ${url as string}`, () => fetch(url, init)),
  );
  onTestFinished(() => gateway.close().then(() => rm(folder, { recursive: true })));
  async function openTask(sessionId: string = randomUUID()) {
    const handle = await gateway.mcpServer(started.scope.workspaceId, sessionId);
    onTestFinished(() => handle.close());
    return handle;
  }
  const leaseCount = () => started.plane.sql.all`SELECT id FROM sandbox_leases`.length;
  return { ...started, folder, desktop, gateway, openTask, leaseCount };
}
