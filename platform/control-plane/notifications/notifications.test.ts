import { byNotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { notifier } from "./services.ts";

test("who has turned everything off still gets what they ordered, what is for them, and why an order isn't done", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { workspaceId, actorId, accessToken } = scope;
  const off = { enabledChannels: byNotificationKind(() => []), expectedVersion: 0 };
  await client.updateNotificationPreferencesV1(workspaceId, off, accessToken);
  for (const source of ["WORK_ITEM", "REMINDER", "AUTOMATION", "KNOWLEDGE"] as const) {
    const notice = { workspaceId, recipientIds: [actorId], source, title: source };
    plane.service(notifier).notify({ ...notice, kind: "SUBSCRIPTION" });
  }
  const trouble = { workspaceId, recipientIds: [actorId], kind: "EXECUTION", source: "AUTOMATION" } as const;
  plane.service(notifier).notify({ ...trouble, title: "FINISHED" });
  plane.service(notifier).notify({ ...trouble, title: "STOPPED", always: true });
  const page = { page: 1, pageSize: 10, unreadOnly: false };
  const { items } = await client.listNotificationPageV1(workspaceId, page, accessToken);
  expect(items.map(({ title }) => title).sort()).toEqual(["AUTOMATION", "KNOWLEDGE", "REMINDER", "STOPPED"]);
});
