/*
 * Runs the workspace overlay against a test host and checks creating, editing, deleting and the
 * rights of each role. The host and the callbacks are shared by all tests: each test puts in the
 * handlers it needs, and the recorded calls are cleared in between. The local `show` wraps the
 * page helper of the same name and fills in the props that don't vary.
 */
import { act } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { button, field, press, show as render, type } from "../testing/page.tsx";
import { WorkspaceOverlay } from "./WorkspaceOverlay.tsx";

// The callbacks outlive a single test, so without this `toHaveBeenCalledOnce` would also count
// calls of earlier tests.
afterEach(() => vi.clearAllMocks());

/**
 * One owner among two members: this is what makes an owner the last one in the tests below.
 */
const host = createTestHost({
  "memberships:load": () => ({ members: [{ role: "OWNER" }, { role: "MEMBER" }] }),
});
const callbacks = { onState: vi.fn(), onWorkspaceCreated: vi.fn(), onClose: vi.fn() };

const show = (state: SignedInState, initialMode: "select" | "create" = "select") =>
  render(
    <WorkspaceOverlay
      controller={host.desktop.identity}
      membershipController={host.desktop.memberships}
      state={state}
      initialMode={initialMode}
      {...callbacks}
    />,
  );

test("a name is all that a new workspace needs, also when its address is taken", async () => {
  // The first attempt fails and any later one succeeds, which lets a single press of "Create" show
  // the retry.
  const create = vi
    .fn()
    .mockRejectedValueOnce(new Error("WORKSPACE_SLUG_TAKEN"))
    .mockResolvedValue(testSignedInState(["new"]));
  host.handlers["identity:create-workspace"] = create;
  await show({ ...testSignedInState([]), canCreateFirstWorkspace: true });
  // With no workspace yet there is no list to go back to.
  expect(button("Back to the list")).toBeUndefined();
  await type("Name", " 杭州团队 ");
  await press("Create");
  // The spaces around the name are cut. The address takes the first letter of each syllable, hang
  // zhou tuan dui, and the prefix is its first three letters in capitals.
  expect(create).toHaveBeenNthCalledWith(1, { name: "杭州团队", slug: "hztd", workItemPrefix: "HZT" });
  // The retry keeps the address and adds a hyphen and five characters, without asking the user.
  expect(create).toHaveBeenNthCalledWith(
    2,
    expect.objectContaining({ slug: expect.stringMatching(/^hztd-\w{5}$/) }),
  );
  expect(callbacks.onWorkspaceCreated).toHaveBeenCalledOnce();
});

test("a changed prefix must be confirmed every time", async () => {
  const update = vi.fn(() => testSignedInState(["design"]));
  host.handlers["identity:update-workspace"] = update;
  await show(testSignedInState(["design"]));
  await press("Workspace settings");
  await type("Task prefix", "d-1");
  // The field corrects what is typed: "d-1" loses its hyphen and gets a capital.
  expect(field("Task prefix").value).toBe("D1");
  expect(button("Save")?.disabled).toBe(true);
  // The checkbox is looked up anew on every call, as a render may have replaced it. `act` lets
  // React finish its updates before the next expectation.
  const confirm = () => act(async () => document.querySelector<HTMLElement>("[role=checkbox]")?.click());
  await confirm();
  expect(button("Save")?.disabled).toBe(false);
  await type("Task prefix", "D2");
  // The confirmation was for D1, so typing D2 takes it back.
  expect(button("Save")?.disabled).toBe(true);
  await confirm();
  await press("Save");
  expect(update).toHaveBeenCalledWith(
    expect.objectContaining({ workspaceId: "design", workItemPrefix: "D2" }),
  );
  expect(document.body.textContent).toContain("The settings are saved.");
});

test("only the exact name deletes a workspace; its only owner can't leave, and others only read", async () => {
  const remove = vi.fn(() => testSignedInState(["sales"]));
  host.handlers["identity:delete-workspace"] = remove;
  await show(testSignedInState(["design", "sales"]));
  await press("Workspace settings");
  // The host counts one owner, and the user is that owner.
  expect(button("Leave workspace")?.disabled).toBe(true);
  await press("Delete workspace");
  // The comparison respects case, so "Design" doesn't match "design".
  await type("This can't be undone", "Design");
  expect(button("Delete for good")?.disabled).toBe(true);
  await type("This can't be undone", "design");
  await press("Delete for good");
  expect(remove).toHaveBeenCalledOnce();
  // The answer still has a current workspace, "sales", so the overlay can close onto it.
  expect(callbacks.onClose).toHaveBeenCalledOnce();

  // The same workspace seen by an admin: the fields are read-only and deleting isn't offered, but
  // leaving is possible.
  await show({ ...testSignedInState(["design"]), workspaces: [testWorkspace("design", { role: "ADMIN" })] });
  await press("Workspace settings");
  expect(field("Name").readOnly).toBe(true);
  expect(button("Only owners can change this")?.disabled).toBe(true);
  expect(button("Leave workspace")?.disabled).toBe(false);
  expect(button("Delete workspace")).toBeUndefined();
  await press("Leave workspace");
  expect(document.body.textContent).toContain("deleted for good");
});
