/*
 * Checks which workspaces may run agents on the platform's computer, with one client that has the
 * platform's key and one that hasn't. Accounts sign in and make workspaces without the key; the
 * tests then vary who binds a session, through which client, and in which workspace work is
 * started. The first test covers new workspaces, the second those from before the rule.
 */
import { randomUUID } from "node:crypto";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { expect, test } from "vitest";
import { SANDBOX_RUNTIME_ID } from "../executions/sandboxRuntime.ts";
import { executionQueue } from "../executions/services.ts";
import { openLoginSession } from "../login/sessions.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { joinWorkspace } from "./membership.ts";
import { hasSandbox, sandboxMigration } from "./sandbox.ts";

async function setUp() {
  const started = await startTestWorkspace();
  const { plane, client, scope, signIn } = started;
  /** Without the platform's key, as through a tunnel. */
  const elsewhere = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test" });
  // Opens a session marked as not from the own desktop, which is what a later binding may or may
  // not change.
  const comeFromElsewhere = (email: string) =>
    openLoginSession(plane, signIn(email).actorId, { isOwnDesktop: false });
  const createWorkspace = ({ accessToken }: LoginSession, slug: string) =>
    elsewhere.createWorkspaceV1({ name: slug, slug, workItemPrefix: "OWN", avatar: null }, accessToken);
  return { plane, client, scope, elsewhere, comeFromElsewhere, createWorkspace };
}

test("only a workspace from the platform's own desktop runs anything on its computer", async () => {
  const { plane, client, scope, elsewhere, comeFromElsewhere, createWorkspace } = await setUp();
  const guest = comeFromElsewhere("guest@example.com");
  // Binding without the key must not make this session one of the own desktop.
  await elsewhere.bindDesktopSessionV2(guest.accessToken);
  const { id, tenantId } = await createWorkspace(guest, "guests");
  const lease = { purpose: "TASK", taskReference: randomUUID() } as const;
  // Goes straight to the queue, past the HTTP operations, so the queue has to refuse by itself. It
  // throws at once, whereas the lease below is refused by a rejected promise.
  const run = (workspaceId: string) =>
    plane.service(executionQueue).enqueue(
      { actorId: guest.actorId, workspaceId, locale: "en-US" },
      {
        worker: { id: randomUUID(), name: "Writer", kind: "AGENT", version: 1, instructions: "" },
        prompt: "Run id",
        userText: "Run id",
        source: { type: "ASSISTANT_CHANNEL", id: "1" },
        runtimeId: SANDBOX_RUNTIME_ID,
      },
    );
  const capability = () => client.getCloudSandboxCapabilityV1(tenantId, id, guest.accessToken);
  expect(await capability()).toMatchObject({ available: false });
  // Sent with the platform's key and still refused: what counts is the workspace, not where the
  // request comes from.
  const acquire = (own: { tenantId: string; workspaceId: string }) =>
    client.acquireCloudSandboxLeaseV1(own.tenantId, own.workspaceId, lease, guest.accessToken);
  await expect(acquire({ tenantId, workspaceId: id })).rejects.toThrow("CLOUD_SANDBOX_WORKSPACE_DENIED");
  expect(() => run(id)).toThrow("CLOUD_SANDBOX_WORKSPACE_DENIED");

  // The same guest with the same token now gets a lease and a run, because this workspace has a
  // sandbox.
  joinWorkspace(plane, scope.workspaceId, guest.actorId, "MEMBER");
  expect(await acquire(scope)).toMatchObject({ state: "READY" });
  expect(run(scope.workspaceId)).toMatchObject({ executionBackend: "CLOUD_SANDBOX" });
});

test("an earlier workspace keeps its sandbox once an administrator starts the platform's own desktop", async () => {
  const { plane, client, elsewhere, comeFromElsewhere, createWorkspace } = await setUp();
  const [owner, guest] = [comeFromElsewhere("ann@example.com"), comeFromElsewhere("guest@example.com")];
  const [own, other] = [await createWorkspace(owner, "own"), await createWorkspace(guest, "other")];
  // Has to come before the administrators are recorded below, to show that a plain member isn't
  // recorded.
  joinWorkspace(plane, other.id, owner.actorId, "MEMBER");
  // As if both had been made before there were such rules.
  plane.database.exec(/INSERT INTO earlier_administrators[^;]+/.exec(sandboxMigration)?.[0] ?? "");

  // The same call twice, first without the key and then with it. Only the second raises
  // own_desktop, which sets off the trigger.
  await elsewhere.bindDesktopSessionV2(owner.accessToken);
  expect(hasSandbox(plane, own.id)).toBe(false);
  await client.bindDesktopSessionV2(owner.accessToken);
  // The other workspace gets nothing: she is just a member there, and its owner never bound a
  // session with the key.
  expect([hasSandbox(plane, own.id), hasSandbox(plane, other.id)]).toEqual([true, false]);
});
