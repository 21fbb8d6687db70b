/*
 * Runs DesktopLoginPage against a test host whose handlers stand for the host's channels. Each
 * test replaces the handlers it needs, drives the form by its visible labels, then checks both
 * what the page says and what reached the handlers. The path under test runs from the form through
 * the ports to the bridge and back, ending at onAuthenticated or at a message. Many handlers fail
 * on their first call and succeed afterwards, so the order of the steps within a test matters.
 */
import { act } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { button, field, pageText, press, show, type } from "../testing/page.tsx";
import { DesktopLoginPage } from "./DesktopLoginPage.tsx";

const ann = testSignedInState(["design"]);
const onAuthenticated = vi.fn<(state: typeof ann) => void>();
/**
 * Has the shape in which a rejected invoke call reaches the renderer: the channel name and
 * "Error:" stand before the code. The page must find the code inside this longer text.
 */
const failed = (channel: string, code: string) =>
  new Error(`Error invoking remote method '${channel}': Error: ${code}`);
/**
 * The code lives for ten minutes. With resendAt at the present moment a new code can be had at
 * once; with a later time the button for it is absent.
 */
const codeChallenge = (resendAt: number) => ({
  challengeId: "c1",
  email: "ann@example.com",
  expiresAt: new Date(Date.now() + 600_000).toISOString(),
  resendAt: new Date(resendAt).toISOString(),
});

/**
 * Built anew before each test, so handlers set by one test don't leak into the next. The
 * onAuthenticated mock is shared by the whole module, hence the clearing of its calls.
 */
let host: ReturnType<typeof createTestHost>;
beforeEach(() => {
  onAuthenticated.mockClear();
  host = createTestHost({
    "identity:login-policy": () => ({
      loginMethods: ["ACCOUNT_PASSWORD", "EMAIL_CODE"],
      passwordMinimumLength: 8,
    }),
    "identity:remembered-login": () => ({}),
    "identity:password-puzzle": () => ({ required: false }),
  });
});

/**
 * Calling it a second time with another callback changes the page's props, which the test of a
 * pending sign-in relies on.
 */
const open = (done = onAuthenticated) =>
  show(<DesktopLoginPage controller={host.desktop.identity} onAuthenticated={done} />);
/**
 * The page opens on the form for email codes, so the password form has to be chosen first.
 */
const openPassword = async () => {
  await open();
  await press("Sign in with a password");
  await type("Email address or account name", "ann");
};

test("an address and its code sign in; a wrong code says so at the field, and a new one can be had", async () => {
  const verify = vi
    .fn()
    .mockRejectedValueOnce(
      failed("identity:verify-code", "DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired"),
    )
    .mockResolvedValue(ann);
  // The new challenge has its own id, to show which one the next code is checked against, and may
  // not be replaced for 30 seconds.
  const resend = vi.fn(() => ({ ...codeChallenge(Date.now() + 30_000), challengeId: "c2" }));
  Object.assign(host.handlers, {
    "identity:request-code": () => codeChallenge(Date.now()),
    "identity:resend-code": resend,
    "identity:verify-code": verify,
  });
  await open();
  await type("Email address", "Ann@example.com");
  await press("Send me a code");
  expect(pageText()).toContain("ann@example.com");

  // No button is pressed here: the sixth digit sends the code. Full-width digits and the space are
  // normalised first, so "１２３ 456" arrives as "123456".
  await type("Code", "１２３ 456");
  expect(verify).toHaveBeenLastCalledWith({ challengeId: "c1", proof: "123456" });
  expect(pageText()).toContain("This code has expired");
  expect(field("Code").getAttribute("aria-invalid")).toBe("true");
  // The refused code is cleared, so the next one can be typed into an empty field.
  expect(field("Code").value).toBe("");

  await press("Send a new code");
  expect(resend).toHaveBeenCalledWith({ email: "ann@example.com" });
  expect(button("Send a new code")).toBeUndefined();
  await type("Code", "654321");
  // The second code must go with "c2"; sent with "c1" it would be checked against the challenge
  // that was replaced.
  expect(verify).toHaveBeenLastCalledWith({ challengeId: "c2", proof: "654321" });
  expect(onAuthenticated).toHaveBeenCalledWith(ann);
});

test("after a wrong password a puzzle comes first, and its ticket goes with the login", async () => {
  const login = vi
    .fn()
    .mockRejectedValueOnce(failed("identity:password-login", "IDENTITY_PASSWORD_INVALID"))
    .mockResolvedValue(ann);
  const verify = vi
    .fn()
    .mockRejectedValueOnce(failed("identity:password-puzzle-verify", "IDENTITY_PUZZLE_INVALID"))
    .mockResolvedValue({ puzzleTicket: "ticket" });
  host.handlers["identity:password-login"] = login;
  host.handlers["identity:password-puzzle-verify"] = verify;
  await openPassword();
  await type("Password", "wrong");
  await press("Sign in");
  expect(pageText()).toContain("The account or the password is wrong");

  // Set only after the first login failed, because until then the host answers that no puzzle is
  // required. Each request takes the next image: the wrong answer "abcd" uses up "first", and its
  // failure makes the page ask for "second".
  const images = ["first", "second"];
  host.handlers["identity:password-puzzle"] = () => {
    const challengeId = images.shift();
    return { challengeId, kind: "CODE", image: `data:image/png,${challengeId}` };
  };
  await type("Password", "right");
  await press("Sign in");
  await type("Characters in the picture", "abcd");
  await press("Sign in");
  expect(pageText()).toContain("That didn't match");
  await type("Characters in the picture", "k7px");
  await press("Sign in");
  expect(verify).toHaveBeenLastCalledWith({ username: "ann", challengeId: "second", code: "k7px" });
  // The ticket from the solved puzzle is sent with the password typed before it, which the member
  // needn't enter again.
  expect(login).toHaveBeenLastCalledWith({
    username: "ann",
    password: "right",
    puzzleTicket: "ticket",
    remember: { account: true, password: false, useSavedPassword: false },
  });
  expect(onAuthenticated).toHaveBeenCalledWith(ann);
});

test("an account that needs a new password isn't in before it has one", async () => {
  // The first answer has no authenticated state, only changeRequired, so the port reports
  // CHANGE_REQUIRED and doesn't call onAuthenticated.
  const login = vi.fn().mockResolvedValueOnce({ changeRequired: true }).mockResolvedValue(ann);
  host.handlers["identity:password-login"] = login;
  await openPassword();
  await type("Password", "old password");
  await press("Sign in");
  expect(onAuthenticated).not.toHaveBeenCalled();
  // "short" has 5 characters and the policy asks for at least 8, so the page holds it back and
  // login stays at one call. "long enough" has 11 and passes.
  await type("New password", "short");
  await press("Save and sign in");
  expect(login).toHaveBeenCalledOnce();
  await type("New password", "long enough");
  await press("Save and sign in");
  // The change is made by a second login that carries both passwords, so the page has to keep the
  // old one until then.
  expect(login).toHaveBeenLastCalledWith(
    expect.objectContaining({ password: "old password", newPassword: "long enough" }),
  );
  expect(onAuthenticated).toHaveBeenCalledOnce();
});

test("a saved password signs in without being typed, unless it no longer works", async () => {
  const login = vi.fn().mockRejectedValue(failed("identity:password-login", "IDENTITY_PASSWORD_INVALID"));
  host.handlers["identity:password-login"] = login;
  host.handlers["identity:remembered-login"] = () => ({
    username: "ann",
    passwordAvailable: true,
    hasPassword: true,
  });
  await open();
  expect(field("Password").placeholder).toBe("Saved password");
  await press("Sign in");
  // The password stays empty and useSavedPassword tells the host to use its own copy; the saved
  // password itself isn't given to the page.
  expect(login).toHaveBeenCalledWith({
    username: "ann",
    password: "",
    remember: { account: true, password: true, useSavedPassword: true },
  });
  expect(pageText()).toContain("The saved password doesn't work");
  // After the refusal an empty field no longer stands for the saved password, so this press
  // doesn't reach the host.
  await press("Sign in");
  expect(login).toHaveBeenCalledOnce();
});

test("whoever forgot the password gets in with a new one", async () => {
  const login = vi.fn(() => ann);
  const verify = vi.fn(() => null);
  const complete = vi
    .fn()
    .mockRejectedValueOnce(failed("identity:password-recovery-complete", "IDENTITY_CODE_EXPIRED"))
    .mockResolvedValue(null);
  Object.assign(host.handlers, {
    "identity:password-recovery": () => codeChallenge(Date.now()),
    "identity:password-recovery-verify": verify,
    "identity:password-recovery-complete": complete,
    "identity:password-login": login,
  });
  await openPassword();
  // The box starts ticked, so this click unticks it. It is wrapped in act so that React has
  // applied the change before the next step.
  await act(async () => field("Remember account").click());
  await press("Forgot password?");
  await press("Send me a code");
  // Needed twice: the first completion fails with an expired code, after which the code and the
  // new password are entered again.
  const choose = async () => {
    await type("Code", "123456");
    await type("New password", "long enough");
    await press("Save and sign in");
  };
  await choose();
  expect(pageText()).toContain("This code has expired");
  await press("Send a new code");
  await choose();
  expect(complete).toHaveBeenCalledWith({
    challengeId: "c1",
    proof: "123456",
    newPassword: "long enough",
  });
  // Completing the recovery returns no signed-in state, so a login with the new password follows.
  // It keeps the choice made before the recovery began.
  expect(login).toHaveBeenCalledWith(
    expect.objectContaining({ remember: { account: false, password: false } }),
  );
  expect(onAuthenticated).toHaveBeenCalledWith(ann);
});

test("a sign-in under way ends at the newest callback, and one that was lost at once says so", async () => {
  // Kept open so that the callback can be replaced between the request and its answer.
  const { promise, resolve } = Promise.withResolvers();
  host.handlers["identity:password-login"] = vi
    .fn()
    .mockResolvedValueOnce({ authenticated: false })
    .mockReturnValue(promise);
  await openPassword();
  await type("Password", "right");
  await press("Sign in");
  // The login itself succeeded, but its state says authenticated: false. enterWith throws on that,
  // so the page shows a failure instead of entering.
  expect(pageText()).toContain("You could not be signed in");

  await press("Sign in");
  const newest = vi.fn<(state: typeof ann) => void>();
  // Only the callback changes while the login is pending. The ports must read it when the answer
  // comes, or the old callback would be called.
  await open(newest);
  await act(async () => resolve(ann));
  expect(newest).toHaveBeenCalledWith(ann);
  expect(onAuthenticated).not.toHaveBeenCalled();
});

test("a bridge that remembers no logins, and a service that can't be reached, still show the way in", async () => {
  // Takes both optional methods away, as on an older bridge; the ports then answer with an empty
  // remembered login.
  const { readRememberedLogin: _read, clearRememberedLogin: _clear, ...identity } = host.desktop.identity;
  await show(<DesktopLoginPage controller={identity} onAuthenticated={onAuthenticated} />);
  expect(field("Email address")).toBeDefined();

  host.handlers["identity:login-policy"] = () => Promise.reject(new Error("IDENTITY_SERVICE_UNAVAILABLE"));
  host.handlers["identity:request-code"] = () =>
    Promise.reject(new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE:ECONNREFUSED"));
  await open();
  await press("Send me a code");
  expect(document.querySelector("form [role=alert]")?.textContent).toContain("can't be reached");
});
