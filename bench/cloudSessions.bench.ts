/** How long the host's event loop is held up while a long conversation is uploaded, and while it is read back. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as delay } from "node:timers/promises";
import { createCloudWorkbenchSessionClient } from "@corvane/client-sdk/cloud/sessionClient.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { CloudIdentity } from "../src/main/cloud/sessions/context.ts";
import { CloudSyncedWorkbenchSessionStore } from "../src/main/cloud/sessions/store.ts";
import { runWithWorkbenchAccess } from "../src/main/identity/ownerAccess.ts";
import { report } from "./report.ts";

const ENTRIES = 10_000;
const LIMIT_MS = 50;

/** The control plane runs in a process of its own, as it does beside the application. */
async function serve(): Promise<void> {
  // Imported here and not at the top, so that the measured process doesn't load the control
  // plane's modules itself.
  const { startControlPlane } = await import("../platform/control-plane/controlPlane.ts");
  const { createAccount } = await import("../platform/control-plane/login/accounts.ts");
  const { openLoginSession } = await import("../platform/control-plane/login/sessions.ts");
  const plane = await startControlPlane();
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "ann@example.com").id);
  const baseUrl = plane.baseUrl();
  const names = { name: "Acme", slug: "acme", workItemPrefix: "ACME", avatar: null };
  const { id, tenantId } = await createControlPlaneClient({ baseUrl, surface: "bench" }).createWorkspaceV1(
    names,
    accessToken,
  );
  // run() waits for exactly this message. There is a send function only in a process started with
  // a channel to its parent, hence the optional call.
  process.send?.({ baseUrl, tenantId, workspaceId: id, actorId, accessToken });
  // The parent's disconnect is the signal to stop, so the plane stays up until the last
  // measurement has ended.
  await once(process, "disconnect");
  await plane.close();
}

function entryAt(sequence: number): StructuredHistoryEntry {
  // Chinese characters take several bytes each, and the quotes and newlines need escaping, so
  // encoding an entry costs more than copying plain ASCII would.
  const text = `第 ${sequence} 步：整理季度报告 and compare it with "last year".\n`.repeat(20);
  // Of four entries, the first is the user's, the next two are the agent's and the fourth is a
  // tool call holding the text twice. Sequences 1 to 4 give user, agent, agent, tool.
  if (sequence % 4 > 0)
    return { sequence, at: sequence, kind: sequence % 4 === 1 ? "user-message" : "agent-message", text };
  const toolCall = {
    id: `call-${sequence}`,
    title: "Read",
    kind: "read",
    status: "completed",
    content: [text, text],
  } as const;
  return { sequence, at: sequence, kind: "tool", toolCall };
}

async function measure(what: string, action: () => Promise<unknown>): Promise<void> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // Gives the monitor's timer time to start ticking, as a stall is noticed only by a tick that
  // comes late.
  await delay(20);
  await action();
  // Without this pause, a stall at the very end of the action would be over before a late tick
  // could record it.
  await delay(20);
  delays.disable();
  // The histogram counts nanoseconds, so 50,000,000 becomes 50 ms.
  report(`longest stall while ${what}`, delays.max / 1e6, "ms", LIMIT_MS);
}

async function run(): Promise<void> {
  // Starts this same module again with "serve" as its argument, which the last line turns into a
  // call of serve(). Fork also opens the channel that the details come back through.
  const server = fork(import.meta.filename, ["serve"]);
  const [{ baseUrl, accessToken, ...owner }] = (await once(server, "message")) as [
    CloudIdentity & { baseUrl: string },
  ];
  const client = createCloudWorkbenchSessionClient(baseUrl);
  // Replaced for each upload. The callbacks below read the variable when they are called, so they
  // settle the promise of the upload then under way.
  let uploaded = Promise.withResolvers<void>();
  // The local store behind it keeps nothing and finds nothing, so no disk work is part of the
  // figures.
  const store = new CloudSyncedWorkbenchSessionStore(
    { load: async () => null, list: async () => [], save: async () => undefined },
    {
      client: {
        ...client,
        // Settles the promise once the server has answered, and hands the stored record on
        // unchanged.
        upsert: (...values) => client.upsert(...values).then((stored) => (uploaded.resolve(), stored)),
      },
      resolve: async () => ({ ...owner, accessToken }),
      // A failed upload ends the benchmark with its error. Otherwise upload() would wait for an
      // answer that doesn't come.
      onError: (error) => uploaded.reject(error),
    },
  );
  const session: StoredWorkbenchSession = {
    schemaVersion: 2,
    protocolSource: "acp",
    id: crypto.randomUUID(),
    ownerScope: owner,
    workspaceId: owner.workspaceId,
    mcpServerIds: [],
    executionLocation: "cloud",
    directory: "/task",
    directoryBookmark: "task",
    directoryBinding: "conversation",
    approvalPolicy: "on-request",
    prompt: "Report",
    state: "running",
    createdAt: 1,
    updatedAt: 1,
    history: Array.from({ length: ENTRIES }, (_, index) => entryAt(index + 1)),
  };
  const upload = (record: StoredWorkbenchSession) => {
    // Has to be replaced before saving: an upload that finishes while save() still runs would
    // otherwise settle the promise of the previous one.
    uploaded = Promise.withResolvers();
    // Waits for both, the save and the server's answer, so that the whole upload falls within the
    // measured time.
    return store.save(record).then(() => uploaded.promise);
  };
  await runWithWorkbenchAccess({ owner, loginSessionId: "bench" }, async () => {
    // The application has listed its conversations long before, which loads the HTTP client.
    await store.list(owner.workspaceId);
    await measure(`${ENTRIES} entries are uploaded`, () => upload(session));
    // The larger updatedAt marks it as the newer record. Its history differs by one user message,
    // number 10,001.
    const grown = { ...session, updatedAt: 2, history: [...session.history, entryAt(ENTRIES + 1)] };
    await measure("one more is uploaded", () => upload(grown));
    await measure("they are read back", async () => {
      // Guards the figure: a quick answer with entries missing, or no session at all, would
      // otherwise pass as a good result.
      if ((await store.load(session.id))?.history.length !== ENTRIES + 1)
        throw new Error("Entries are missing.");
    });
  }).finally(() => server.disconnect());
}

// The child process comes through here too, and the argument decides which of the two roles this
// one plays.
await (process.argv[2] === "serve" ? serve() : run());
