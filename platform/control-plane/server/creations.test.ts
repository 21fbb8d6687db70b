import { controlPlaneOperations, createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { idempotencyKey, type Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

/** Responses to marked operations are stored, so those that hold a secret aren't marked. */
const UNMARKED: Readonly<Record<string, string>> = {
  createAutomationExecutorV1: "takes a key in its body",
  createInvitationV1: "answers with the invitation's token",
  createMcpConnectorV1: "answers with the server's address, which may hold a key",
  createMemberAccountV1: "takes a password; an address gets one account",
  createOrchestrationTrigger: "answers with the webhook's secret",
  createPersonalTokenV1: "answers with the token",
  createTodayMomentCommentV1: "takes a key in its body",
  createTodayMomentWorkActionV1: "takes a key in its body",
  createUnifiedTodoApplicationV1: "answers with the application's credential",
  createWorkItem: "takes a key that goes with a new signature",
};

test("every creation takes an idempotency key, or there is a reason", () => {
  const without = Object.entries<Operation>(controlPlaneOperations)
    .filter(([name, { isCreation, arguments: list }]) => {
      return name.startsWith("create") && !isCreation && !list.includes(idempotencyKey);
    })
    .map(([name]) => name);
  expect(without.toSorted()).toEqual(Object.keys(UNMARKED));
});

test("a creation whose response is cut off makes one thing, and so do two at once", async () => {
  const { plane, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  let isCutOff = true;
  const client = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    fetch: async (...request) => {
      const response = await fetch(...request);
      if (!isCutOff) return response;
      await response.body?.cancel();
      throw new TypeError("terminated");
    },
  });
  const create = async () => {
    const basics = { name: "Flow", description: "" };
    const created = await client.createOrchestrationV1(tenantId, workspaceId, basics, accessToken);
    return (created as { readonly id: string }).id;
  };
  const flows = () => plane.sql.all`SELECT id FROM orchestrations`.map(({ id }) => id);

  await expect(create()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  isCutOff = false;
  const first = await create();
  expect(flows()).toEqual([first]);
  const [second, same] = await Promise.all([create(), create()]);
  expect(same).toBe(second);
  expect(flows()).toEqual([first, second]);

  // Whoever asks again much later wants another one.
  isCutOff = true;
  await expect(create()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  isCutOff = false;
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 11 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await create();
  expect(flows()).toHaveLength(4);
});
