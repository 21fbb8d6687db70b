/*
 * Runs the personnel page against an in-memory transport with one position whose version grows
 * with each change. It first changes different fields on the two sides and expects both changes to
 * survive, then changes the same field on both sides and expects a notice before the second save
 * wins.
 */
import type { PersonnelEntry } from "@corvane/client-sdk/productSettings/personnel.ts";
import { expect, test } from "vitest";
import { field, press, screen, show, type, user, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { WorkspacePersonnelPage, type PersonnelTransport } from "./WorkspacePersonnelPage.tsx";

test("a position keeps what another administrator has changed, and is saved again after a conflict", async () => {
  let stored: PersonnelEntry = {
    id: "p",
    version: 1,
    name: "Buyer",
    code: "buy",
    description: "Buys",
    enabled: true,
  };
  // Used by the transport for saves and by the test itself as the other administrator.
  const change = (fields: object) => (stored = { ...stored, ...fields, version: stored.version + 1 });
  const transport = (async (call) => {
    if (call.action === "list") return { items: [stored], total: 1, page: 1, pageSize: 20 };
    // A stale version is refused: once `change` has moved the stored entry from 1 to 2, an update
    // that still carries 1 fails.
    if (call.action !== "update" || call.version !== stored.version) throw new Error("VERSION_CONFLICT");
    return change(call.input);
  }) as PersonnelTransport;
  await show(
    <WorkspacePersonnelPage
      kind="positions"
      transport={transport}
      loadMembers={async () => []}
      invalidateOn={[]}
    />,
  );
  await user.click(await screen.findByText("Buyer"));
  // Happens while the dialog is open, so the form was filled from the older version.
  change({ description: "Buys paper" });
  await type("Code", "buyer");
  await press("Save");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(stored).toMatchObject({ code: "buyer", description: "Buys paper" });

  await user.click(screen.getByText("Buyer"));
  change({ name: "Purchaser" });
  await type("Name", "Procurement");
  await press("Save");
  await screen.findByText(/Name is now: Purchaser/);
  // The refused save has changed nothing in the store, and the typed name is still in the field.
  expect([stored.name, field("Name").value]).toEqual(["Purchaser", "Procurement"]);
  await press("Save");
  await screen.findByText("Procurement");
});
