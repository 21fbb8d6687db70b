/**
 * `npm run node -- tests/torture/orchestrationDesktop.ts ADDRESS SCOPE FOLDER`: a desktop that makes the tool
 * calls of all live runs, and takes them up again where it was killed. With `--serve FOLDER` it is the tool's
 * server.
 */
import { appendFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { serveTools } from "@corvane/mcp/server.ts";
import { OrchestrationLocalMcpInvoker } from "../../src/host/connectors/localMcpInvoker.ts";
import { OrchestrationMcpReceipts } from "../../src/host/orchestrations/mcpReceipts.ts";
import { signedInTo } from "../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import type { ScopeIdentity } from "../../src/main/identity/workspaceScope.ts";
import { createDesktopOrchestrationService } from "../../src/main/orchestrations/service.ts";

/**
 * Sets both the pause between two looks at the waiting runs and the interval at which an observed
 * run is looked at again.
 */
const POLL_MS = 400;
/**
 * Applies once before and once after the effect, so a call takes up to about 120 ms.
 */
const MAX_WORK_MS = 60;

async function serve(folder: string): Promise<void> {
  await serveTools({
    serverInfo: { name: "torture", version: "1" },
    tools: [
      {
        name: "mark",
        description: "Notes that it was called.",
        inputSchema: { type: "object" },
        // The random waits let a kill fall before the effect, or after it but before the answer.
        // The second case is the hard one: the call was made, and the desktop never heard of it.
        async call({ key }) {
          await delay(Math.random() * MAX_WORK_MS);
          // Adds one line for each call, so a key that stands there twice was called twice.
          appendFileSync(path.join(folder, "effects"), `${String(key)}\n`);
          await delay(Math.random() * MAX_WORK_MS);
          return "Noted.";
        },
      },
    ],
  });
}

async function work(baseUrl: string, text: string, folder: string): Promise<void> {
  const scope = JSON.parse(text) as {
    readonly tenantId: string;
    readonly workspaceId: string;
    readonly actorId: string;
    readonly accessToken: string;
  };
  const { workspaceId, actorId, accessToken } = scope;
  const client = createControlPlaneClient({ baseUrl, surface: "torture", workspaceId });
  // Gives the same login on every call without asking a server; only these two methods exist
  // behind the cast.
  const identity = {
    status: async () => signedInTo(scope),
    requireSession: async () => ({ actorId, accessToken, sessionId: "session" }),
  } as unknown as ScopeIdentity;
  const invoker = new OrchestrationLocalMcpInvoker({
    nodeExecutable: process.execPath,
    builtinServerEntry: "",
    workDirectory: folder,
    environment: process.env,
  });
  // Starts this same file as the tool's server. It gets the same folder, where its `effects` file
  // lies beside the receipts.
  const server = { name: "mark", command: process.execPath, args: [import.meta.filename, "--serve", folder] };
  // Lies in the folder that is given from outside, so a desktop started again on it opens the
  // receipts of the one that was killed.
  const receipts = await OrchestrationMcpReceipts.open(path.join(folder, "receipts"));
  const service = createDesktopOrchestrationService(client, identity, {
    files: { client, baseUrl, fetchImpl: fetch },
    localMcp: {
      endpoint: baseUrl,
      receipts: async () => receipts,
      invoker: async () => ({
        canCall: async () => true,
        // Whatever workspace and server the run names, the call goes to the `mark` server; just
        // the tool and its input are passed on.
        prepare: (_workspace, _server, tool, input) => invoker.prepare({ ...server, env: [] }, tool, input),
      }),
      // Reports a change every 400 ms whether or not there was one, and once at once so that the
      // first look doesn't wait. The returned function must be called, or the timer goes on for
      // good.
      async observe(_workspace, _run, changed) {
        const timer = setInterval(changed, POLL_MS);
        changed();
        return () => clearInterval(timer);
      },
    },
  });
  // Has no end of its own: the process runs until it is killed or a page of runs can't be loaded.
  for (;;) {
    const request = { page: 1, limit: 100, status: "WAITING" } as const;
    const { items } = await service.loadProductWorkspaceRunPage(workspaceId, request, "en-US");
    // The loaded details are thrown away; the call is made for what the service does meanwhile. A
    // run that fails here is skipped and comes up again in the next round while it is still
    // waiting.
    for (const { id } of items)
      await service.loadProductRunDebug(workspaceId, id, "en-US").catch(() => undefined);
    await delay(POLL_MS);
  }
}

const [first = "", second = "", third = ""] = process.argv.slice(2);
await (first === "--serve" ? serve(second) : work(first, second, third));
