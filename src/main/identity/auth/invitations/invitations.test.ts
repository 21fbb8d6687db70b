/*
 * Tests invitations by link, personal invitations and the onboarding questions on desktops that
 * share one test control plane. `setUp` gives a guest a workspace of their own and one open
 * invitation for each slug; tests that need another start call `testDesktops` themselves. Answers
 * can be replaced, or the connection cut, through `network`, to show what stays in place after a
 * failure.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { expect, test } from "vitest";
import { createInvitation } from "../../../../../platform/control-plane/invitations/invitations.ts";
import type { SignedInState } from "../../../../shared/identity/authState.ts";
import { testDesktops } from "../testing/desktops.ts";

const DAY_MS = 24 * 60 * 60_000;
const INVITATIONS = "/v1/me/invitations";

/** A guest with a workspace of their own, and the workspaces that invite them. */
async function setUp(...slugs: readonly string[]) {
  const desktops = await testDesktops();
  const { plane, signIn, client, signedIn } = desktops;
  const owner = signIn("owner@example.com");
  const guest = await signedIn("guest@example.com");
  // This gives the guest a current workspace before any invitation, so a test can tell staying
  // there from being moved.
  await guest.createWorkspace({ name: "Own", slug: "own", workItemPrefix: "OWN" });
  const invited: { readonly workspaceId: string; readonly credential: string }[] = [];
  // One after the other, so that `invited[0]` belongs to the first slug, as the tests that count
  // on positions expect.
  for (const slug of slugs) {
    const names = { name: slug, slug, workItemPrefix: "WI", avatar: null };
    const { id: workspaceId } = await client.createWorkspaceV1(names, owner.accessToken);
    const invitation = { workspaceId, email: "guest@example.com", role: "MEMBER" } as const;
    // Taken from the control plane's own clock, which decides when an invitation has run out.
    const expiresAt = plane.now() + DAY_MS;
    const credential = createInvitation(plane, owner.actorId, { ...invitation, expiresAt });
    invited.push({ workspaceId, credential });
  }
  return { ...desktops, guest, invited };
}

test("a link shows what it is for, and whoever accepts it goes on there", async () => {
  const { guest, invited, start } = await setUp("team");
  const [{ workspaceId, credential } = { workspaceId: "", credential: "" }] = invited;
  const invitation = { workspaceId, email: "guest@example.com", role: "MEMBER", status: "OPEN" };
  expect(await start().checkInvitation(credential)).toMatchObject(invitation);
  // A desktop from `start` has no login. The lookup above works without one, but accepting stops
  // at `requireSession`.
  await expect(start().acceptInvitation(credential)).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
  expect(await guest.acceptInvitation(credential)).toMatchObject({ currentWorkspaceId: workspaceId });
  expect(await guest.status()).toMatchObject({ currentWorkspaceId: workspaceId });
});

// The first two have the wrong length, 47 and 49. The other five are 1 + 47 = 48 characters long,
// so only their first character can be what refuses them.
test.each(["2".repeat(47), "2".repeat(49), ..."01IOl".split("").map((each) => each + "2".repeat(47))])(
  "%s is no credential",
  async (credential) => {
    const { start } = await testDesktops();
    await expect(start().checkInvitation(credential)).rejects.toThrow(
      "DESKTOP_INVITATION_CREDENTIAL_INVALID",
    );
  },
);

test("of several invitations the first one chosen is where work goes on", async () => {
  const { guest, invited, network } = await setUp("one", "two", "three");
  const listed = await guest.listPersonalInvitations();
  // Looks the id up in the list loaded once at the start, so it still gives the id of an
  // invitation that has been answered since.
  const idOf = (at: number) =>
    listed.find(({ workspaceId }) => workspaceId === invited[at]?.workspaceId)?.id ?? "";
  await guest.rejectPersonalInvitation(idOf(0));
  await expect(guest.rejectPersonalInvitation(idOf(0))).rejects.toThrow(
    "DESKTOP_PERSONAL_INVITATION_CHANGED",
  );
  const accept = (...ids: readonly string[]) => guest.acceptPersonalInvitations(ids);
  // One unusable id refuses the whole selection, although the other is still open.
  await expect(accept(idOf(1), "no id")).rejects.toThrow("DESKTOP_PERSONAL_INVITATION_SELECTION_INVALID");
  // The open invitation comes first here, yet it is not accepted, because every id is looked up
  // before the first request to accept. The two that are left in the next line show it.
  await expect(accept(idOf(1), idOf(0))).rejects.toThrow("DESKTOP_PERSONAL_INVITATION_CHANGED");
  expect(await guest.listPersonalInvitations()).toHaveLength(2);

  // The second of two fails: the first stays accepted, and nobody is moved.
  network.next(`${INVITATIONS}/${idOf(1)}/accept`, () => new Response("{}", { status: 503 }));
  // Invitations are accepted in the order given, so "three" goes through before "two" meets the
  // 503.
  await expect(accept(idOf(2), idOf(1))).rejects.toThrow("DESKTOP_PERSONAL_INVITATION_ACCEPT_FAILED");
  const state = (await guest.refreshStatus()) as SignedInState;
  expect(state.workspaces.map(({ slug }) => slug).toSorted()).toContain("three");
  expect(state.workspaces.find(({ id }) => id === state.currentWorkspaceId)?.slug).toBe("own");
});

// The first answer is no list at all. The second is a list whose entry lacks fields, which must
// fail the load and not merely shorten the list.
test.each([{}, [{ id: "i1" }]])("a list of invitations that says %j fails", async (answer) => {
  const { guest, network } = await setUp();
  network.next(INVITATIONS, () => Response.json(answer));
  await expect(guest.listPersonalInvitations()).rejects.toThrow(
    "DESKTOP_PERSONAL_INVITATION_RESPONSE_INVALID",
  );
});

test("whoever declines the only invitation may make a workspace at once", async () => {
  const { plane, client, signIn, signedIn, network } = await testDesktops();
  const owner = signIn("owner@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI", avatar: null };
  const { id: workspaceId } = await client.createWorkspaceV1(names, owner.accessToken);
  const invitation = { workspaceId, email: "guest@example.com", role: "MEMBER" } as const;
  createInvitation(plane, owner.actorId, { ...invitation, expiresAt: plane.now() + DAY_MS });
  const guest = await signedIn("guest@example.com");
  // As long as an invitation is open, the state does not offer a first workspace.
  expect(await guest.status()).not.toHaveProperty("canCreateFirstWorkspace");
  const [listed] = await guest.listPersonalInvitations();

  network.isDown = true;
  // A lost network has to stay recognisable as one, and must not be turned into the code for a
  // failed load.
  const failure: unknown = await guest.listPersonalInvitations().catch((reason: unknown) => reason);
  expect(isNetworkConnectionFailure(failure)).toBe(true);
  network.isDown = false;

  await guest.rejectPersonalInvitation(listed?.id ?? "");
  // Follows a `status` call from moments before, so it also shows that declining drops the cached
  // state.
  expect(await guest.status()).toMatchObject({ canCreateFirstWorkspace: true });
});

test("the first questions are answered one by one, wherever the account does it", async () => {
  const { signedIn } = await testDesktops();
  const one = await signedIn("lin@example.com");
  // A second login of the same account, standing for another device.
  const other = await signedIn("lin@example.com");
  expect(await one.resumeOnboarding()).toMatchObject({ step: "ROLE" });
  // None of these is stored: the flow is still at ROLE when the valid answer below arrives.
  for (const values of [["SALES", "OTHER"], ["PILOT"], []]) {
    await expect(one.answerOnboarding("ROLE", values)).rejects.toThrow(
      "DESKTOP_ONBOARDING_SELECTION_INVALID",
    );
  }
  // The repeated value counts once, so this passes as a single choice.
  expect(await one.answerOnboarding("ROLE", ["SALES", "SALES"])).toMatchObject({ step: "USE_CASES" });
  // The other desktop reads the step from the control plane, where it is already USE_CASES, so a
  // second answer to ROLE comes too late.
  await expect(other.answerOnboarding("ROLE", ["SALES"])).rejects.toThrow("DESKTOP_ONBOARDING_STEP_STALE");
  expect(await other.answerOnboarding("USE_CASES", ["DATA", "RESEARCH", "DATA"])).toMatchObject({
    step: "RUNTIME_BRANCH",
  });
  await expect(one.joinCloudWaitlist(["PRODUCT_RESEARCH"])).rejects.toThrow(
    "DESKTOP_ONBOARDING_CONSENT_INVALID",
  );
  // Joining the waitlist answers no question, so the step stays the same and still has to be
  // skipped before the flow can be completed.
  expect(await one.joinCloudWaitlist(["CLOUD_AVAILABILITY"])).toMatchObject({ step: "RUNTIME_BRANCH" });
  await expect(one.completeOnboarding()).rejects.toThrow("DESKTOP_ONBOARDING_STEP_STALE");
  expect(await one.skipOnboarding("RUNTIME_BRANCH")).toMatchObject({ step: "COMPLETE" });
  await expect(one.skipOnboarding("COMPLETE")).rejects.toThrow("DESKTOP_ONBOARDING_SKIP_DENIED");
  expect(await one.completeOnboarding()).toMatchObject({ authenticated: true });
  // A finished flow has nothing left to show, hence null and not a step.
  expect(await one.resumeOnboarding()).toBeNull();
});
