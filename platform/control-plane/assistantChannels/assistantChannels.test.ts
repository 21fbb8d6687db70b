import { expect, test } from "vitest";
import { endLoginSession } from "../login/sessions.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { HOST_LEASE_MS } from "./hosts.ts";

test("one desktop hosts a channel; the next waits until it has let go, and a cancelled change goes back", async () => {
  const { client, scope, signIn, wait, plane } = await startTestWorkspace();
  const { tenantId, workspaceId } = scope;
  const [first, second] = [signIn("owner@example.com"), signIn("owner@example.com")];
  const read = async ({ accessToken }: typeof first) =>
    client.getAssistantChannelV1(tenantId, workspaceId, "WEIXIN", accessToken);
  const move = ({ accessToken }: typeof first, executionHost: "LOCAL" | "CLOUD") =>
    client.commandAssistantChannelV1(
      tenantId,
      workspaceId,
      "WEIXIN",
      { operation: "host", executionHost },
      accessToken,
    );
  const [local, elsewhere] = [{ executionHost: "LOCAL" }, { executionHost: "CLOUD", hostedElsewhere: true }];

  // To look at a channel makes nobody its host.
  for (const desktop of [first, second])
    expect(await read(desktop)).toMatchObject({ ...local, unclaimed: true });
  expect(await move(first, "LOCAL")).toMatchObject(local);
  expect(await read(first)).not.toHaveProperty("unclaimed");
  expect(await read(second)).toMatchObject(elsewhere);
  // Somebody else's channel can't be sent to the cloud, only taken over.
  expect(await move(second, "CLOUD")).toMatchObject(elsewhere);

  const handoffUntil = plane.now() + HOST_LEASE_MS;
  expect(await move(second, "LOCAL")).toMatchObject({ ...local, handoffUntil });
  expect(await read(first)).toMatchObject(elsewhere);
  expect(await move(second, "CLOUD")).toMatchObject(elsewhere);
  expect(await read(first)).toMatchObject(local);

  await move(second, "LOCAL");
  wait(HOST_LEASE_MS);
  expect(await read(second)).not.toHaveProperty("handoffUntil");
  endLoginSession(plane, second.sessionId);
  expect(await read(first)).toMatchObject({ ...local, unclaimed: true });
  expect(await move(first, "LOCAL")).toMatchObject({ ...local, handoffUntil: plane.now() + HOST_LEASE_MS });
});
