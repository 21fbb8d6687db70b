/*
 * Runs both invitation overlays against a fake host whose handlers answer the identity calls. Each
 * test sets the handlers it needs, presses the visible buttons and checks the page's text and the
 * two callbacks. These callbacks are shared by all tests, whereas the host is made anew for each.
 */
import { act } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { button, pageText, press, show } from "../testing/page.tsx";
import { InvitationOverlay } from "./InvitationOverlay.tsx";
import { PersonalInvitationsOverlay } from "./PersonalInvitationsOverlay.tsx";

const ann = testSignedInState(["design"]);
const onFinished = vi.fn<() => void>();
const onState = vi.fn<(state: unknown) => void>();
let host: ReturnType<typeof createTestHost>;

// Without the clearing, calls from an earlier test would count in the next one. The default status
// has a workspace, which decides how a refresh ends.
beforeEach(() => {
  vi.clearAllMocks();
  host = createTestHost({ "identity:status": () => ann });
});

const invitation = {
  workspaceId: "sales",
  email: "ann@example.com",
  role: "MEMBER",
  status: "OPEN",
  expiresAt: "2030-01-01T00:00:00Z",
};
/**
 * The user has no workspace and no onClose is passed, so nothing lies behind this overlay.
 */
const openLink = (respond: () => unknown) => {
  host.handlers["identity:check-invitation"] = respond;
  return show(
    <InvitationOverlay
      controller={host.desktop.identity}
      credential="secret"
      state={testSignedInState([])}
      platformAddress="http://127.0.0.1:8080"
      onFinished={onFinished}
      onState={onState}
    />,
  );
};

test("an open invitation is joined or declined, and says why when it can't be", async () => {
  // The first attempt fails in the form that Electron gives to errors from the main process. The
  // code stands at the end of a longer message and must still be recognized. Later attempts
  // succeed.
  const accept = vi
    .fn<() => unknown>()
    .mockRejectedValueOnce(
      new Error(
        "Error invoking remote method 'identity:accept-invitation': Error: DESKTOP_INVITATION_MEMBERSHIP_MISSING",
      ),
    )
    .mockReturnValue(ann);
  host.handlers["identity:accept-invitation"] = accept;
  await openLink(() => invitation);
  expect(button("Back to work")).toBeUndefined();
  await press("Join");
  expect(pageText()).toContain("You have accepted, but the workspace isn't ready");
  // A failed answer keeps the overlay open, so the second press can still join.
  expect(onFinished).not.toHaveBeenCalled();
  await press("Join");
  expect(accept).toHaveBeenLastCalledWith({ credential: "secret" });
  expect(onState).toHaveBeenCalledWith(ann);
  expect(onFinished).toHaveBeenCalledOnce();
});

// The first invitation is found but expired; the other two checks fail. The last reason names the
// platform, which only happens because openLink passes an address.
test.each([
  [() => ({ ...invitation, status: "EXPIRED" }), "Invitation expired"],
  [() => Promise.reject(new Error("DESKTOP_INVITATION_CREDENTIAL_INVALID")), "link is incomplete"],
  [() => Promise.reject(new Error("INVITATION_NOT_FOUND")), "platform at http://127.0.0.1:8080"],
])("an invitation that nobody can answer holds nobody up (%#)", async (respond, reason) => {
  await openLink(respond);
  expect(pageText()).toContain(reason);
  expect(button("Join")).toBeUndefined();
  await press("Go to work");
  expect(onFinished).toHaveBeenCalledOnce();
});

const openPersonal = (ids: readonly string[], hasWorkspaces: boolean) => {
  // Plays the server's list: declining removes an id, so the reload that follows no longer
  // contains it.
  let open = ids;
  Object.assign(host.handlers, {
    "identity:list-personal-invitations": () =>
      open.map((id) => ({ id, workspaceId: id, workspaceName: id, role: "MEMBER", expiresAt: "2030-01-01" })),
    "identity:reject-personal-invitation": ({ invitationId }: { invitationId: string }) => {
      open = open.filter((id) => id !== invitationId);
    },
  });
  return show(
    <PersonalInvitationsOverlay
      controller={host.desktop.identity}
      hasWorkspaces={hasWorkspaces}
      onDone={onFinished}
      onState={onState}
    />,
  );
};
test("only those who have a workspace pass without invitations", async () => {
  await openPersonal([], false);
  expect(onFinished).not.toHaveBeenCalled();
  expect(button("Go to work")).toBeUndefined();
  // The status now reports a workspace, so the refresh ends the overlay although the list is still
  // empty.
  await press("Refresh");
  expect(onFinished).toHaveBeenCalledOnce();
  // Resets the count, so that the call expected below can only come from the second overlay.
  onFinished.mockClear();
  await openPersonal([], true);
  expect(onFinished).toHaveBeenCalledOnce();
});

/**
 * Declining has to be confirmed in a dialog, whose last button does so. The click runs within act
 * so that the updates it causes are done before the test goes on.
 */
const decline = async () => {
  await press("Decline");
  await act(async () => document.querySelector<HTMLElement>("[role=alertdialog] button:last-child")?.click());
};

test("whoever declines the only way into a workspace may be allowed to make one", async () => {
  await openPersonal(["design"], false);
  await decline();
  // The state comes from the status request that follows when the last invitation goes and there
  // is no workspace.
  expect(onState).toHaveBeenCalledWith(ann);
});

test("the chosen invitations are accepted together, and declined ones leave the list", async () => {
  const accept = vi.fn<() => unknown>(() => ann);
  host.handlers["identity:accept-personal-invitations"] = accept;
  await openPersonal(["design", "sales", "support"], true);
  await decline();
  expect(pageText()).toContain("The invitation is declined");
  await press("Join 2 workspaces");
  // Of the three, "design" was declined first, so the two that remain go out in a single request.
  expect(accept).toHaveBeenCalledWith({ invitationIds: ["sales", "support"] });
  expect(onFinished).toHaveBeenCalledOnce();
});
