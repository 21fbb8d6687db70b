import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { SHARED_TASK_PREFIX } from "@corvane/client-sdk/messages/markers.ts";
import { expect, test } from "vitest";
import { cardReader } from "./cards.ts";

test("an agent answers in a room with a task's card also where an older control plane can't describe it", async () => {
  const describeTaskCardV1 = async () => {
    throw new ControlPlaneFailure("ROUTE_NOT_FOUND", { status: 404 });
  };
  const card = JSON.stringify({ workspaceSlug: "acme", taskId: crypto.randomUUID() });
  const read = cardReader({ describeTaskCardV1 }, crypto.randomUUID());
  expect(await read({ content: SHARED_TASK_PREFIX + card })).toEqual({ content: "(The card of a task.)" });
});
