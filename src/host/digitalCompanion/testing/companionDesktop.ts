/*
 * Builds a complete companion for tests, in which the agent runtime, the file dialogs and the
 * directory approval are replaced by fakes. It signs a member in, creates a workspace, and wires
 * the services together over one temporary folder, so that what one of them writes is there for
 * the others and for a later restart. The returned helpers drive it as a user would: `say` plays a
 * whole turn including the agent's answer, `remembered` waits for learning, and `importText` goes
 * through the file picker.
 */
import { realpath } from "node:fs/promises";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { createCompanionMemoryEvaluator } from "../../../main/digitalCompanion/memory/evaluator.ts";
import { createCompanionMemoryService } from "../../../main/digitalCompanion/memory/requests.ts";
import type { CompanionPorts, MemoryFileSelection } from "../../../main/digitalCompanion/ports.ts";
import { createDesktopDigitalCompanionService } from "../../../main/digitalCompanion/service.ts";
import { testDesktops } from "../../../main/identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "../../../main/productSettings/service.ts";
import { OwnerPartitionedWorkbenchSessionStore } from "../../../main/workbench/access/ownerPartitionedStore.ts";
import { protectWorkbench } from "../../../main/workbench/access/protectWorkbench.ts";
import { DesktopWorkbench } from "../../../main/workbench/desktopWorkbench.ts";
import { createFakeRuntime } from "../../../main/workbench/testing/fakeRuntime.ts";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../../workbench/store/workbenchSessionStore.ts";
import { createCompanionMemoryEditQueue } from "../editQueue.ts";
import { createDigitalCompanionStore } from "../store.ts";

const names = { name: "Team", slug: "team", workItemPrefix: "WI" };

/**
 * A signed-in companion over the real workbench, stores and control plane; a test speaks for the agent. An older
 * control plane doesn't learn by itself.
 */
export async function companionDesktop({ isOlder = false } = {}) {
  const { client, network, plane, signedIn, wait } = await testDesktops();
  const identity = await signedIn("ada@example.com");
  const { currentWorkspaceId: id = "", actorId } = (await identity.createWorkspace(names)) as SignedInState;
  // Resolved because the store hands out resolved runtime directories, and a temporary folder may
  // itself lie behind a link.
  const folder = await realpath(await temporaryFolder());

  // Filled as owners' session stores are opened; the hook reads it when the test ends, so it also
  // closes those opened after a restart.
  const stores: SqliteJsonlWorkbenchSessionStore[] = [];
  onTestFinished(async () => {
    await Promise.all(stores.map((store) => store.close()));
  });
  const store = new OwnerPartitionedWorkbenchSessionStore(path.join(folder, "sessions"), (directory) => {
    const own = new SqliteJsonlWorkbenchSessionStore(directory);
    stores.push(own);
    return own;
  });
  const { cli, prompts } = createFakeRuntime();
  // Approves whatever directory it is asked about and returns the path as given.
  const directories = {
    approve: () => undefined,
    authorizeDirectory: async (directory: string) => directory,
    forgetProject: async () => undefined,
  };
  // Each call makes a new workbench over the same session store and fake runtime, which is what
  // `restarted` needs.
  const startWorkbench = () =>
    protectWorkbench(
      new DesktopWorkbench(cli, directories, store),
      identity.loadWorkbenchIdentity,
      identity.cachedStatus,
    );
  const workbench = startWorkbench();
  const memory = createCompanionMemoryService({
    client,
    identity,
    baseUrl: plane.baseUrl(),
    fetchImpl: network.fetch,
    queue: createCompanionMemoryEditQueue(path.join(folder, "edits")),
  });
  const reportFailure = vi.fn<(code: string, failure: unknown) => void>();
  const onForgotten = vi.fn<(factIds: readonly string[]) => void>();
  const saved: string[] = [];
  // Read when the picker is called, not when the ports are built, so `importText` can set it
  // later.
  let picked: MemoryFileSelection | undefined;
  const ports: CompanionPorts = {
    identity,
    workbench: async () => ({ directories, workbench }),
    store: createDigitalCompanionStore(path.join(folder, "companions")),
    preferences: {
      ...createDesktopProductSettingsService(client, identity),
      ...memory,
      // Has to come after the spread of `memory`, whose method of the same name it replaces.
      async companionMemoryRequest(...request) {
        // The third argument is the request; an older control plane answers "learn" as an unknown
        // route and serves the other operations.
        if (isOlder && request[2].operation === "learn")
          throw new ControlPlaneFailure("ROUTE_NOT_FOUND", { status: 404 });
        return memory.companionMemoryRequest(...request);
      },
    },
    evaluator: createCompanionMemoryEvaluator(client, identity),
    files: {
      // `push` returns the new length, which is at least 1, so each save counts as successful.
      save: async ({ content }) => saved.push(content) > 0,
      pick: async () => picked,
    },
    reportFailure,
    onForgotten,
    isSilent: () => network.isSilent(),
    // Facts lapse by the control plane's clock.
    now: () => new Date(plane.now()),
  };
  const companion = createDesktopDigitalCompanionService(ports);

  return {
    id,
    actorId,
    plane,
    /** Lets time pass. */
    wait,
    network,
    client,
    identity,
    workbench,
    companion,
    reportFailure,
    onForgotten,
    saved,
    prompts,
    /** The companion as it is after a new start of the application. */
    restarted: () => {
      // Made once per restart, so that the new service meets the same workbench on every call. The
      // other ports are shared with the first companion, including the record store and the spies.
      const loaded = { directories, workbench: startWorkbench() };
      return createDesktopDigitalCompanionService({ ...ports, workbench: async () => loaded });
    },
    /** Sends a message and has it answered; gives what the agent was told. */
    say: async (text: string, answer = "好的", options = {}) => {
      // Not awaited yet: the agent's side has to be played as well. `options` comes last and may
      // override the approval policy or the user's text.
      const sending = companion.send(id, text, undefined, {
        approvalPolicy: "on-request",
        userText: text,
        ...options,
      });
      // Waiting for both at once lets a failed send reject here, instead of leaving the test
      // waiting for a prompt that doesn't come.
      const [{ sessionId = "" }, prompt] = await Promise.all([sending, prompts.next()]);
      prompt.agent.emit({ kind: "agent-message", messageId: crypto.randomUUID(), text: answer });
      prompt.end();
      // The turn is over only when the workbench says so. Learning may still be under way, which
      // is what `remembered` waits for.
      await vi.waitUntil(async () => (await workbench.getSession(sessionId)).state === "completed");
      return { sessionId, told: prompt.text };
    },
    /** Waits for what the companion has learned to be there. */
    remembered: async (count: number) => {
      // Waits for exactly this many: with 3 memories, `remembered(2)` runs into the timeout.
      await vi.waitUntil(async () => (await companion.load(id)).memories.length === count);
      return (await companion.load(id)).memories;
    },
    importText: async (text: string) => {
      // Must be set before `pickMemoryImport`, which gets its file from the `pick` port. It stays
      // set for later picks.
      picked = { fileName: "notes.md", read: async () => text };
      const preview = await companion.pickMemoryImport(id);
      return companion.importMemory(id, preview?.importId ?? "");
    },
  };
}
