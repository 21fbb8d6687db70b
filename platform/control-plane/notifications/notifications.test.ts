/*
 * Checks two rules of the notifier in a fresh test workspace: what still arrives when every
 * channel is off, and whose copy a correction changes.
 */
import { byNotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { notifier } from "./services.ts";

test("who has turned everything off still gets what they ordered, what is for them, and why an order isn't done", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { workspaceId, actorId, accessToken } = scope;
  // No channel for any kind. Version 0 is what someone without stored preferences has, so this
  // first update is accepted.
  const off = { enabledChannels: byNotificationKind(() => []), expectedVersion: 0 };
  await client.updateNotificationPreferencesV1(workspaceId, off, accessToken);
  // Of these subscriptions, only the one from WORK_ITEM can be turned off, so three of the four
  // arrive.
  for (const source of ["WORK_ITEM", "REMINDER", "AUTOMATION", "KNOWLEDGE"] as const) {
    const notice = { workspaceId, recipientIds: [actorId], source, title: source };
    plane.service(notifier).notify({ ...notice, kind: "SUBSCRIPTION" });
  }
  // The two differ in `always` alone: FINISHED is dropped, STOPPED gets through.
  const trouble = { workspaceId, recipientIds: [actorId], kind: "EXECUTION", source: "AUTOMATION" } as const;
  plane.service(notifier).notify({ ...trouble, title: "FINISHED" });
  plane.service(notifier).notify({ ...trouble, title: "STOPPED", always: true });
  const page = { page: 1, pageSize: 10, unreadOnly: false };
  const { items } = await client.listNotificationPageV1(workspaceId, page, accessToken);
  expect(items.map(({ title }) => title).sort()).toEqual(["AUTOMATION", "KNOWLEDGE", "REMINDER", "STOPPED"]);
});

test("who may no longer read a text keeps it uncorrected, but not once it is deleted", async () => {
  const { plane, scope } = await startTestWorkspace();
  const { workspaceId, actorId } = scope;
  const notices = plane.service(notifier);
  const mention = { workspaceId, recipientIds: [actorId], kind: "MENTION", source: "WORK_ITEM" } as const;
  notices.notify({ ...mention, title: "Ann", body: "At two", key: "comment" });
  // The last argument refuses every reader, so "At three" is skipped and "At two" stays. An empty
  // body is written without asking it.
  const afterwards = (body: string) => {
    notices.correct(workspaceId, "comment", body, () => false);
    return plane.sql.get`SELECT body FROM notifications`?.["body"];
  };
  expect(["At three", ""].map(afterwards)).toEqual(["At two", ""]);
});
