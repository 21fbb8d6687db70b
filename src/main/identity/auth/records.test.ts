/*
 * Checks which records the host accepts, with which code it refuses the others, and how failures
 * are reworded for pages. The table of refusals starts from a login, a workspace, a profile and a
 * stored state that pass, and changes one field in each row, so the code can be traced to that
 * field. The second table sends failures of several shapes through `desktopAuthFailure`.
 */
import { expect, test } from "vitest";
import { testSignedInState, testWorkspace } from "../../../shared/testing/authState.ts";
import { testLoginSession as login } from "../../../shared/testing/loginSession.ts";
import { desktopAuthFailure } from "./failures.ts";
import { profileSummary, requireWorkspace, validateSession } from "./records.ts";
import { parseAuthState } from "./storedState.ts";

const workspace = testWorkspace("w1", { slug: "design", description: "一\n二" });
/**
 * The blank name and the missing locale and gender are there to show what becomes of them: an
 * empty string, `zh-CN` and `UNSPECIFIED`.
 */
const profile = { id: "ann", displayName: "  ", appearance: "DARK", avatar: { objectId: "o1" } };
const state = testSignedInState(["w1"]);

test("well-formed records pass", () => {
  expect(validateSession(login())).toEqual(login());
  requireWorkspace(workspace);
  expect(profileSummary(profile, "ann")).toEqual({
    id: "ann",
    displayName: "",
    locale: "zh-CN",
    appearance: "dark",
    gender: "UNSPECIFIED",
    avatar: { objectId: "o1" },
  });
  // An unknown key is dropped and does not make the state invalid.
  expect(parseAuthState({ ...state, other: 1 })).toEqual(state);
});

const accept = {
  session: (change: object) => validateSession(login(change)),
  workspace: (change: object) => requireWorkspace({ ...workspace, ...change }),
  profile: (change: object) => profileSummary({ ...profile, ...change }, "ann"),
  state: (change: object) => parseAuthState({ ...state, ...change }),
};

// Some rows differ in the code alone. `Design` and `wi` can be brought to normal form but are not
// in it, which gives the response code; `---` and `W` have no valid form, which gives the code for
// the slug or the prefix. 15 characters are one too few for a token.
test.each<[keyof typeof accept, object, string]>([
  ["session", { accessToken: "x".repeat(15) }, "DESKTOP_AUTH_SESSION_INVALID"],
  ["session", { refreshToken: `${"x".repeat(16)}\nHost: a` }, "DESKTOP_AUTH_SESSION_INVALID"],
  ["session", { accessExpiresAt: "soon" }, "DESKTOP_AUTH_SESSION_INVALID"],
  ["workspace", { name: " Design" }, "DESKTOP_WORKSPACE_RESPONSE_INVALID"],
  ["workspace", { slug: "Design" }, "DESKTOP_WORKSPACE_RESPONSE_INVALID"],
  ["workspace", { slug: "---" }, "DESKTOP_WORKSPACE_SLUG_INVALID"],
  ["workspace", { workItemPrefix: "wi" }, "DESKTOP_WORKSPACE_RESPONSE_INVALID"],
  ["workspace", { workItemPrefix: "W" }, "DESKTOP_WORKSPACE_PREFIX_INVALID"],
  ["workspace", { avatar: { objectId: "../o1" } }, "DESKTOP_WORKSPACE_RESPONSE_INVALID"],
  ["profile", { id: "bob" }, "DESKTOP_PROFILE_SCOPE_DENIED"],
  ["profile", { locale: "zh-cn" }, "DESKTOP_PROFILE_LOCALE_INVALID"],
  ["profile", { appearance: "sepia" }, "DESKTOP_PROFILE_APPEARANCE_INVALID"],
  ["profile", { avatarPreset: "member-09" }, "DESKTOP_PROFILE_RESPONSE_INVALID"],
  ["state", { authenticated: false }, "DESKTOP_AUTH_STATE_INVALID"],
  ["state", { currentWorkspaceId: "w2" }, "DESKTOP_AUTH_STATE_INVALID"],
  ["state", { workspaces: [{ ...workspace, version: -1 }] }, "DESKTOP_AUTH_STATE_INVALID"],
])("a %s with %o is refused", (record, change, code) => {
  expect(() => accept[record](change)).toThrow(code);
});

// A known code is translated, a reason adds a text key after the colon, and an unknown code is
// kept as a suffix.
test.each([
  [{ code: "IDENTITY_RATE_LIMITED" }, "DESKTOP_AUTH_RATE_LIMITED"],
  [{ code: "IDENTITY_CODE_INVALID" }, "DESKTOP_AUTH_CODE_INVALID"],
  [
    { code: "IDENTITY_CODE_INVALID", details: { reason: "EXPIRED" } },
    "DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired",
  ],
  [{ code: "ENOSPC" }, "DESKTOP_AUTH_SERVICE_UNAVAILABLE:ENOSPC"],
  [undefined, "DESKTOP_AUTH_SERVICE_UNAVAILABLE"],
  [new Error("DESKTOP_AUTH_REQUIRED"), "DESKTOP_AUTH_REQUIRED"],
])("pages receive %o as %s", (failure, code) => {
  // Compared exactly, since `toThrow` with a string would also accept a longer message with a
  // suffix.
  expect(desktopAuthFailure(failure).message).toBe(code);
});
