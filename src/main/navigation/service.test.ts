/*
 * Tests the navigation service against a started test control plane, with a small in-memory list
 * of projects as a search source. The start helper wires the two together and returns the live
 * list, so a test can remove or add records and see how search, recents and pins react. The
 * desktop identity is faked, while requests go through the real client.
 */
import { randomUUID } from "node:crypto";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test } from "vitest";
import { controlPlaneModule, type WorkspaceCaller } from "../../../platform/control-plane/module.ts";
import * as modules from "../../../platform/control-plane/modules.ts";
import { recordResourceAccess } from "../../../platform/control-plane/navigation/recent.ts";
import { searchSources } from "../../../platform/control-plane/navigation/sources.ts";
import { provide } from "../../../platform/control-plane/services.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { DesktopNavigationService } from "./service.ts";

/**
 * Every record has the same update time, so an expected order cannot come from it.
 */
const project = (title: string, body = "") => ({
  id: randomUUID(),
  title,
  body,
  updatedAt: "2026-05-01T00:00:00Z",
});

async function start() {
  const records = [
    project("Suppliers", `${"Some lead. ".repeat(10)}The **budget** is tight`),
    project("Yearly budget"),
    project("Budget"),
  ];
  const source = controlPlaneModule({
    name: "test projects",
    provides: [
      provide(searchSources, () => ({
        type: "PROJECT",
        // Only the record is lowercased, so the text has to arrive in lower case to match.
        search: (_caller, text) =>
          records.filter(({ title, body }) => (title + body).toLowerCase().includes(text)),
        // Reads the live array, so a record taken out of it can no longer be found as a target.
        find: (_caller, id) => records.find((record) => record.id === id),
      })),
    ],
  });
  const { plane, scope, addMember } = await startTestWorkspace([source, ...Object.values(modules)]);
  const { workspaceId: id, tenantId } = scope;
  // Acts as the workspace's own scope by default; passing an added member gives a service for that
  // user. Only the two identity methods given here exist, hence the cast.
  const serviceFor = ({ actorId, accessToken } = scope) =>
    new DesktopNavigationService(
      {
        status: async () => ({
          authenticated: true,
          actorId,
          currentWorkspaceId: id,
          workspaces: [{ id, tenantId }],
        }),
        requireSession: async () => ({ actorId, accessToken }),
      } as unknown as ScopeIdentity,
      (workspaceId) => createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId }),
    );
  const ids = records.map((record) => record.id) as string[] as [string, string, string];
  return { plane, scope, id, ids, records, addMember, serviceFor };
}

const titles = (list: readonly { readonly title: string }[]) => list.map(({ title }) => title);

test("search ranks titles above texts, and a blank query lists what was opened last", async () => {
  const { plane, scope, id, ids, records, serviceFor } = await start();
  const { results, hasMore } = await serviceFor().search(id, " budget ");
  // Suppliers comes first in the records but last here, since it matches in its body alone. The
  // exact title leads the longer one.
  expect([...titles(results), hasMore]).toEqual(["Budget", "Yearly budget", "Suppliers", false]);
  // The lead is 110 characters long, so the snippet has to be cut at the front, which shows as the
  // ellipsis.
  expect(results[2]?.snippet).toMatch(/^….*The \*\*budget\*\* is tight$/);

  // The first record is opened again at the end, giving Suppliers, Budget, Yearly budget from
  // newest to oldest. Removing Budget below then leaves the two expected titles.
  for (const opened of [...ids, ids[0]])
    recordResourceAccess(plane, scope as unknown as WorkspaceCaller, "PROJECT", opened);
  records.pop();
  expect(titles((await serviceFor().search(id, "  ")).recent)).toEqual(["Suppliers", "Yearly budget"]);
  // Now 42 records match, more than one page returns.
  records.push(...Array.from({ length: 40 }, (_, index) => project(`Budget ${index}`)));
  expect((await serviceFor().search(id, "budget")).hasMore).toBe(true);
  // The length is checked before trimming; otherwise these blanks would count as a blank query and
  // list recents.
  await expect(serviceFor().search(id, " ".repeat(501))).rejects.toThrow("DESKTOP_NAVIGATION_QUERY_INVALID");
  // The string is matched as a part of the message, so the service's longer, prefixed code
  // satisfies it.
  await expect(serviceFor().search(randomUUID(), "")).rejects.toThrow("WORKSPACE_SCOPE_DENIED");
});

test("pins keep their order, belong to one user and go with their target", async () => {
  const { id, ids, records, addMember, serviceFor } = await start();
  const service = serviceFor(addMember("VIEWER"));
  // The first target is pinned twice. The order expected below shows that the repeat neither adds
  // a pin nor moves the old one.
  for (const target of [...ids, ids[0]]) await service.pin(id, "PROJECT", target);
  const pins = await service.listPins(id);
  const reversed = pins.toReversed().map((pin, rank) => ({ pinId: pin.id, rank }));

  // Another user sends this member's pin ids and gets their own empty list. The next line shows
  // that the member's order did not change.
  expect(await serviceFor().reorderPins(id, reversed)).toEqual([]);
  expect(titles(await service.listPins(id))).toEqual(["Suppliers", "Yearly budget", "Budget"]);
  expect(titles(await service.reorderPins(id, reversed))).toEqual(["Budget", "Yearly budget", "Suppliers"]);
  // Removing Suppliers makes its pin vanish without an unpin, so only Budget is left after Yearly
  // budget is unpinned.
  records.shift();
  expect(titles(await service.unpin(id, "PROJECT", ids[1]))).toEqual(["Budget"]);
  // The id is well formed but its record is gone, so the refusal carries a control plane code. The
  // malformed id below fails in the service's own parsing.
  await expect(service.pin(id, "PROJECT", ids[0])).rejects.toMatchObject({ code: "PIN_TARGET_NOT_FOUND" });
  await expect(service.pin(id, "PROJECT", "7")).rejects.toThrow("DESKTOP_NAVIGATION_PIN_TARGET_INVALID");
});
