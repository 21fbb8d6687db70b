/*
 * Exercises the desktop member screens and the commands behind them against a fake bridge. The
 * command tests call memberAction directly with a scope made by scopeOf, while the others render a
 * component through fakeShell and read what the page says. Each test supplies the bridge answers
 * its result depends on, and the member page tests start from the shared directory answers and
 * override what they need.
 */
import type { WorkspaceMemberName } from "@corvane/client-sdk/memberships/records.ts";
import { createTranslator } from "@corvane/localization";
import { useMemberNames } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import type { MemberForm } from "@corvane/product-ui/memberships/commands.ts";
import { PRODUCT_PROFILE_UPDATED_EVENT } from "@corvane/product-ui/profileEvents.ts";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { bindWorkspace } from "../data/pageContext.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { button, pageText, press, screen, show, type } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopWorkspaceMemberBridge } from "./DesktopWorkspaceMemberBridge.tsx";
import { memberAction } from "./memberActions.ts";
import { useDesktopWorkspaceMembers } from "./memberNames.ts";
import { DesktopMembersPage } from "./MembersPage.tsx";

/**
 * Derived from the parameter of fakeBridge, so the fakes below are checked against what it
 * accepts.
 */
type Fakes = NonNullable<Parameters<typeof fakeBridge>[0]>["memberships"];

const { actorId } = testSignedInState(["design"]);

/**
 * Binds the fakes to workspace "w", which is why the expectations below see "w" as a first
 * argument that the commands never mention. String stands in for the link and number formatters,
 * so numbers come out as plain digits.
 */
const scopeOf = (memberships: Fakes) => ({
  memberships: bindWorkspace(fakeBridge({ memberships }).bridge, "w").memberships,
  viewerId: actorId,
  invitationLink: String,
  t: createTranslator("en-US"),
  formatNumber: String,
  reload: async () => {},
  refreshNames: async () => {},
});

test("the revision moves only with the names, and a failed read keeps them", async () => {
  // Read by loadMemberNames at call time, so assigning it changes the answer of the next load. An
  // Error stored here makes that load reject.
  let members: WorkspaceMemberName[] | Error = [
    { actorId, displayName: "Lin" },
    { actorId: "b", displayName: "Wu" },
  ];
  const loadMemberNames = () => (members instanceof Error ? Promise.reject(members) : { actorId, members });
  // Prints the revision and the name of "b" together, so one string such as "1 Wu" shows both.
  const Probe = () => `${useDesktopWorkspaceMembers().revision} ${useMemberNames()("b")}`;
  const { at, shell } = fakeShell();
  const page = at(
    "/",
    <DesktopWorkspaceMemberBridge>
      <Probe />
    </DesktopWorkspaceMemberBridge>,
  );
  await show(page, { bridge: fakeBridge({ memberships: { loadMemberNames } }).bridge, toasts: true });
  expect(shell.updateAuth).toHaveBeenCalledWith(expect.objectContaining({ displayName: "Lin" }));
  async function read(next: typeof members) {
    members = next;
    // The profile event is what triggers another load. The async act waits until the promise and
    // the renders it causes have settled, so the text returned afterwards belongs to the new
    // answer.
    await act(async () => void dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT)));
    return pageText();
  }
  // Only the order and an avatar differ from the first answer. No name does, so the revision has
  // to read 1 here.
  expect(
    await read([
      { actorId: "b", displayName: "Wu", avatarPreset: "member-01" },
      { actorId, displayName: "Lin" },
    ]),
  ).toBe("1 Wu");
  // One answer renames "b" and drops the viewer, and together they move the revision by a single
  // step, from 1 to 2.
  expect(await read([{ actorId: "b", displayName: "Wu Li" }])).toBe("2 Wu Li");
  // The revision and the name stay as they were. The check is for a part of the text because a
  // failure notice can stand on the page as well.
  expect(await read(new Error("WORKSPACE_MEMBERS_READ_FAILED"))).toContain("2 Wu Li");
  await screen.findByText(/could not be updated/);
});

test("a batch goes on after a failure and reports each reason once", async () => {
  // "a" and "c" are refused for the same reason and "b" passes, which gives 1 succeeded and 2
  // failed with the reason written once. "b" comes after a refusal, so its success proves that the
  // batch went on.
  const changeRole = (_workspace: string, id: string) =>
    id === "b" ? {} : Promise.reject(new Error("DESKTOP_MEMBERSHIP_SELF_MANAGE_DENIED"));
  expect(
    await memberAction(scopeOf({ changeRole }), {
      command: "bulk-change-role",
      role: "VIEWER",
      actorIds: ["a", "b", "c"],
    }),
  ).toEqual({
    kind: "error",
    message: "1 succeeded, 2 failed: You can't do this to yourself.",
  });
});

test("an edit writes only what changed, and passes each version on", async () => {
  const current: MemberForm = {
    displayName: "Wu",
    role: "MEMBER",
    organizationId: "",
    directSupervisorActorId: "",
    employeeNumber: "7",
    phoneNumber: "139",
    gender: "MALE",
    positionId: "p",
  };
  // Answers with version 5, while the command below starts from version 4.
  const changeExternalIdentifiers = vi.fn<() => { version: number }>(() => ({ version: 5 }));
  const changePosition = vi.fn<() => object>(() => ({}));
  // Two fields are emptied and the other six stay equal, so two writes are expected.
  const next = { ...current, phoneNumber: "", positionId: "" };
  const result = await memberAction(scopeOf({ changeExternalIdentifiers, changePosition }), {
    command: "update-member",
    actorId: "b",
    version: 4,
    current,
    next,
  });
  expect(result.kind).toBe("success");
  // The employee number "7" travels with the phone number although only the latter changed, and
  // the emptied phone number is sent as an empty string.
  expect(changeExternalIdentifiers).toHaveBeenCalledWith("w", "b", "7", "", undefined);
  // The version is the 5 returned by the write before it, not the 4 the command was given. The
  // writes therefore have to run one after the other.
  expect(changePosition).toHaveBeenCalledWith("w", "b", 5, undefined);
});

/**
 * The least the members page needs to open: a viewer with the role OWNER and an empty directory.
 */
const directory: Fakes = {
  loadOrganizationSnapshot: () => ({ currentRole: "OWNER", organizations: [] }),
  loadMemberDirectoryPage: () => ({ items: [], total: 0, counts: { byRole: {} } }),
};

test("the invitation form blocks 21 addresses, and keeps the links issued before a failure", async () => {
  const invite: NonNullable<Fakes>["invite"] = (_workspace, { email }) =>
    email === "b@x.cn"
      ? Promise.reject(new Error("INVITATION_MEMBER_EXISTS"))
      : { credential: `secret-${email[0]}` };
  await show(fakeShell().at("/members", <DesktopMembersPage />), {
    bridge: fakeBridge({ memberships: { ...directory, invite } }).bridge,
  });
  await press("Invite people");
  await type("Email addresses", Array.from({ length: 21 }, (_, at) => `${at}@x.cn`).join());
  expect(button("Create invitations")?.disabled).toBe(true);

  // Mixes a display name that contains a comma, a full-width semicolon, a space and an ideographic
  // comma as separators, and one address in two spellings of case. Three addresses should remain:
  // a, b and c.
  await type("Email addresses", "Lee, Ann <A@x.cn>；a@x.cn b@x.cn、c@x.cn");
  await press("Create invitations");
  await screen.findByText("b@x.cn: This address already belongs to a member.");
  expect(pageText()).toContain("corvane://invite/secret-a");
  expect(screen.getByLabelText<HTMLTextAreaElement>("Email addresses").value).toBe("b@x.cn\nc@x.cn");
});

test("a member route that names nobody shows the error", async () => {
  // The path ends in an incomplete percent escape, which decodeURIComponent rejects with an error.
  // The page has to answer with its message instead of breaking.
  await show(fakeShell().at("/members/%E0%A4%A", <DesktopMembersPage />), {
    bridge: fakeBridge({ memberships: directory }).bridge,
  });
  await screen.findByText(/has left the workspace/);
});

test("an administrator sees all work of a member, however much the workspace has", async () => {
  const id = "0d9c5a3e-6a0e-4d0b-8a52-6f2f6f0a1b01";
  const search = vi.fn<() => object>(() => ({
    items: [{ id: "i", identifier: "DES-1", title: "Order paper", status: "TODO" }],
  }));
  const loadMemberDirectoryPage = () => ({
    items: [{ actorId: id, displayName: "Wu", role: "MEMBER" as const, version: 1 }],
    total: 1,
    counts: { byRole: {} },
  });
  await show(fakeShell().at(`/members/${id}`, <DesktopMembersPage />), {
    bridge: fakeBridge({ memberships: { ...directory, loadMemberDirectoryPage }, workItems: { search } })
      .bridge,
  });
  await screen.findByText("Order paper");
  // The member's id has to reach the search as a filter. Picking the member's items out of an
  // already loaded page would miss the work that lies beyond it.
  expect(search).toHaveBeenCalledWith(expect.anything(), { assigneeIds: [id] });
});
