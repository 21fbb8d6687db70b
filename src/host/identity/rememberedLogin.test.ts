/*
 * Runs the login service from the fixture against the real file store in a temporary folder, with
 * a reversible fake keyring and replaceable server handlers. Each test begins with Ann's account
 * and password remembered, then checks three things: what the service reports, which login
 * requests it sends, and what the file holds. The later tests change a handler or a keyring
 * function to make a policy load or a clearing happen in the middle of another operation.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { LoginPolicy } from "@corvane/client-sdk/passwordLogin/types.ts";
import { expect, test } from "vitest";
import { loginFixture } from "../../main/identity/auth/login/testing/loginFixture.ts";
import { testLoginSession } from "../../shared/testing/loginSession.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { LocalDesktopRememberedLoginStore } from "./rememberedLogin.ts";

const policy: LoginPolicy = { loginMethods: ["ACCOUNT_PASSWORD"], passwordMinimumLength: 8 };
const both = { account: true, password: true };
/**
 * Asks for the stored password in place of a typed one, which is why the logins that use it pass
 * an empty password.
 */
const saved = { ...both, useSavedPassword: true };

/**
 * Its own inverse: 0x41 becomes 0xbe, and 0xbe becomes 0x41 again. That is enough to keep the
 * plain password out of the file.
 */
const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);

/** Ann has signed in here and ticked both boxes. */
async function annsFixture() {
  const file = path.join(await temporaryFolder(), "remembered.json");
  // Tests replace functions on this very object, and the store notices because it looks them up
  // with each call.
  const keyring = {
    available: async () => true,
    encrypt: async (text: string) => flip(Buffer.from(text)),
    decrypt: async (bytes: Uint8Array) => Buffer.from(flip(bytes)).toString(),
  };
  const handlers: Record<string, () => unknown> = {
    policy: () => policy,
    sessions: () => testLoginSession(),
  };
  const rememberedLogin = new LocalDesktopRememberedLoginStore(file, keyring);
  const fixture = await loginFixture(handlers, { rememberedLogin });
  await fixture.loginWithPassword({ username: "Ann", password: "first-pw", remember: both });
  // Drops the request of Ann's first login, so that a test sees only its own.
  fixture.requests.length = 0;
  // A missing file reads as empty text, which the tests take to mean that nothing is remembered.
  const stored = () => readFile(file, "utf8").catch(() => "");
  return { ...fixture, handlers, keyring, stored };
}

test("a remembered password signs in, and only under exactly its own name", async () => {
  const fixture = await annsFixture();
  expect(await fixture.stored()).not.toContain("first-pw");
  const found = { passwordAvailable: true, hasPassword: true };
  expect(await fixture.readRememberedLogin()).toEqual({ username: "Ann", ...found });
  // Asked about a given name, the answer does not repeat it; only the question without a name
  // returns `username`.
  expect(await fixture.readRememberedLogin("Ann")).toEqual(found);
  expect(await fixture.readRememberedLogin("ann")).toEqual({ ...found, hasPassword: false });
  // Refused in turn: a name that differs in case, a typed password beside the request for the
  // saved one, and the saved one without the wish to keep it remembered.
  for (const login of [
    { username: "ann", password: "", remember: saved },
    { username: "Ann", password: "typed", remember: saved },
    { username: "Ann", password: "", remember: { ...saved, password: false } },
  ]) {
    await expect(fixture.loginWithPassword(login)).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  }
  // The refusals happen before anything is sent.
  expect(fixture.requests).toEqual([]);
  await fixture.loginWithPassword({ username: "Ann", password: "", remember: saved });
  expect(fixture.requests).toEqual([{ username: "Ann", password: "first-pw" }]);
});

// Without a `remember` choice the earlier memory stays as it was. With one, both parts are
// replaced: in the third case the name survives only inside the sealed password.
test.each([
  [{}, ["account", "encryptedPassword"]],
  [{ remember: { account: true, password: false } }, ["account"]],
  [{ remember: { account: false, password: true } }, ["encryptedPassword"]],
  [{ remember: { account: false, password: false } }, []],
])("after another login with %j the memory holds %j", async (choice, kept) => {
  const fixture = await annsFixture();
  await fixture.loginWithPassword({ username: "Ann", password: "pw", ...choice });
  // With both boxes unticked the file is gone, and the empty text is parsed as an empty object.
  expect(Object.keys(JSON.parse((await fixture.stored()) || "{}"))).toEqual(kept);
});

test("a new password takes the place of the one that had to be changed", async () => {
  const fixture = await annsFixture();
  const change = { username: "Ann", password: "first-pw", newPassword: "second-pw" };
  await fixture.loginWithPassword({ ...change, remember: both });
  await fixture.loginWithPassword({ username: "Ann", password: "", remember: saved });
  // The second login sends `second-pw`, so the new password was sealed and not the one typed
  // beside it.
  expect(fixture.requests).toEqual([change, { username: "Ann", password: "second-pw" }]);
});

// Without password login everything goes. If only the account is forbidden, the sealed password
// stays in the file, but `hasPassword` is false because there is no name to look it up under.
test.each([
  [{ loginMethods: ["EMAIL_CODE"] }, {}, ""],
  [
    { rememberPasswordEnabled: false },
    { username: "Ann", passwordAvailable: false, hasPassword: false },
    '{"account":"Ann"}',
  ],
  [
    { rememberAccountEnabled: false },
    { passwordAvailable: true, hasPassword: false },
    expect.stringMatching(/^\{"encryptedPassword":"[^"]+"\}$/),
  ],
])("the policy %j forgets at once what it forbids", async (change, remembered, stored) => {
  const fixture = await annsFixture();
  fixture.handlers["policy"] = () => ({ ...policy, ...change });
  // Loading the policy is what removes the forbidden parts; no login is needed.
  await fixture.loadLoginPolicy();
  expect(await fixture.readRememberedLogin()).toEqual(remembered);
  expect(await fixture.stored()).toEqual(stored);
});

test("of two policies under way the newer counts, whichever comes first", async () => {
  const fixture = await annsFixture();
  const requested = Promise.withResolvers<void>();
  const older = Promise.withResolvers<unknown>();
  fixture.handlers["policy"] = () => {
    requested.resolve();
    return older.promise;
  };
  const overtaken = fixture.loadLoginPolicy();
  // Waits until the older request has reached its handler. Otherwise the handler set below could
  // answer both requests.
  await requested.promise;
  // While a policy is still loading, nothing remembered is shown.
  expect(await fixture.readRememberedLogin()).toEqual({});
  fixture.handlers["policy"] = () => policy;
  await fixture.loadLoginPolicy();
  // The late answer allows no login method. Had it counted, Ann's login would have been forgotten.
  older.resolve({ ...policy, loginMethods: [] });
  // The overtaken caller still gets the answer to its own request.
  expect(await overtaken).toMatchObject({ loginMethods: [] });
  expect(await fixture.readRememberedLogin()).toMatchObject({ username: "Ann", hasPassword: true });
});

test("a login keeps nothing when the memory was cleared or the policy reloaded meanwhile", async () => {
  const fixture = await annsFixture();
  const before = await fixture.stored();
  const signInAsBob = async (meanwhile: () => Promise<unknown>) => {
    // Runs `meanwhile` after Bob's login has started and before its session arrives.
    fixture.handlers["sessions"] = () => meanwhile().then(() => testLoginSession());
    await fixture.loginWithPassword({ username: "Bob", password: "pw", remember: both });
  };
  // The reloaded policy permits the same as before, yet Bob's login is not saved because it began
  // under the earlier load. Ann's entry stays untouched.
  await signInAsBob(() => fixture.loadLoginPolicy());
  expect(await fixture.stored()).toBe(before);
  // `false` clears the account as well as the password, so a leftover here could only be Bob's.
  await signInAsBob(() => fixture.clearRememberedLogin(false));
  expect(await fixture.stored()).toBe("");
});

test("a remembered login that is cleared or forbidden while it is read is neither returned nor used", async () => {
  const fixture = await annsFixture();
  // Keeps the original function, so that the second call of `meanwhile` wraps it and not the first
  // wrapper.
  const { decrypt } = fixture.keyring;
  const meanwhile = (action: () => Promise<unknown>) => {
    // The action runs while the store waits for decryption. This works because the store decrypts
    // outside its queue; inside it, the clearing below would wait for itself.
    fixture.keyring.decrypt = async (bytes) => {
      await action();
      return decrypt(bytes);
    };
  };
  const login = () => fixture.loginWithPassword({ username: "Ann", password: "", remember: saved });
  meanwhile(() => fixture.loadLoginPolicy());
  expect(await fixture.readRememberedLogin()).toEqual({});
  await expect(login()).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  meanwhile(() => fixture.clearRememberedLogin(true));
  await expect(login()).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  expect(fixture.requests).toEqual([]);
  // `true` removed the password and kept the account.
  expect(await fixture.stored()).toBe('{"account":"Ann"}');
});

test("without a keyring only the name is remembered", async () => {
  const fixture = await annsFixture();
  // Switched off only after the setup, so the file still holds a sealed password when it is first
  // read here.
  fixture.keyring.available = async () => false;
  const remembered = { username: "Ann", passwordAvailable: false, hasPassword: false };
  expect(await fixture.readRememberedLogin()).toEqual(remembered);
  await fixture.loginWithPassword({ username: "Ann", password: "pw", remember: both });
  // Saving without a keyring also drops the password sealed earlier.
  expect(await fixture.stored()).toBe('{"account":"Ann"}');
});
