import { readFile } from "node:fs/promises";
import path from "node:path";
import type { LoginPolicy } from "@corvane/client-sdk/passwordLogin/types.ts";
import { expect, test } from "vitest";
import { loginDesk } from "../../main/identity/auth/login/testing/loginDesk.ts";
import { testLoginSession } from "../../shared/testing/loginSession.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { LocalDesktopRememberedLoginStore } from "./rememberedLogin.ts";

const policy: LoginPolicy = { loginMethods: ["ACCOUNT_PASSWORD"], passwordMinimumLength: 8 };
const both = { account: true, password: true };
const saved = { ...both, useSavedPassword: true };

const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);

/** Ann has signed in here and ticked both boxes. */
async function annsDesk() {
  const file = path.join(await temporaryFolder(), "remembered.json");
  const keyring = {
    available: async () => true,
    encrypt: async (text: string) => flip(Buffer.from(text)),
    decrypt: async (bytes: Uint8Array) => Buffer.from(flip(bytes)).toString(),
  };
  const answers: Record<string, () => unknown> = {
    policy: () => policy,
    sessions: () => testLoginSession(),
  };
  const rememberedLogin = new LocalDesktopRememberedLoginStore(file, keyring);
  const desk = await loginDesk(answers, { rememberedLogin });
  await desk.loginWithPassword({ username: "Ann", password: "first-pw", remember: both });
  desk.asked.length = 0;
  const stored = () => readFile(file, "utf8").catch(() => "");
  return { ...desk, answers, keyring, stored };
}

test("a remembered password signs in, and only under exactly its own name", async () => {
  const desk = await annsDesk();
  expect(await desk.stored()).not.toContain("first-pw");
  const found = { passwordAvailable: true, hasPassword: true };
  expect(await desk.readRememberedLogin()).toEqual({ username: "Ann", ...found });
  expect(await desk.readRememberedLogin("Ann")).toEqual(found);
  expect(await desk.readRememberedLogin("ann")).toEqual({ ...found, hasPassword: false });
  for (const login of [
    { username: "ann", password: "", remember: saved },
    { username: "Ann", password: "typed", remember: saved },
    { username: "Ann", password: "", remember: { ...saved, password: false } },
  ]) {
    await expect(desk.loginWithPassword(login)).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  }
  expect(desk.asked).toEqual([]);
  await desk.loginWithPassword({ username: "Ann", password: "", remember: saved });
  expect(desk.asked).toEqual([{ username: "Ann", password: "first-pw" }]);
});

test.each([
  [{}, ["account", "encryptedPassword"]],
  [{ remember: { account: true, password: false } }, ["account"]],
  [{ remember: { account: false, password: true } }, ["encryptedPassword"]],
  [{ remember: { account: false, password: false } }, []],
])("after another login with %j the memory holds %j", async (choice, kept) => {
  const desk = await annsDesk();
  await desk.loginWithPassword({ username: "Ann", password: "pw", ...choice });
  expect(Object.keys(JSON.parse((await desk.stored()) || "{}"))).toEqual(kept);
});

test("a new password takes the place of the one that had to be changed", async () => {
  const desk = await annsDesk();
  const change = { username: "Ann", password: "first-pw", newPassword: "second-pw" };
  await desk.loginWithPassword({ ...change, remember: both });
  await desk.loginWithPassword({ username: "Ann", password: "", remember: saved });
  expect(desk.asked).toEqual([change, { username: "Ann", password: "second-pw" }]);
});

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
  const desk = await annsDesk();
  desk.answers["policy"] = () => ({ ...policy, ...change });
  await desk.loadLoginPolicy();
  expect(await desk.readRememberedLogin()).toEqual(remembered);
  expect(await desk.stored()).toEqual(stored);
});

test("of two policies under way the newer counts, whichever comes first", async () => {
  const desk = await annsDesk();
  const asked = Promise.withResolvers<void>();
  const older = Promise.withResolvers<unknown>();
  desk.answers["policy"] = () => {
    asked.resolve();
    return older.promise;
  };
  const overtaken = desk.loadLoginPolicy();
  await asked.promise;
  expect(await desk.readRememberedLogin()).toEqual({});
  desk.answers["policy"] = () => policy;
  await desk.loadLoginPolicy();
  older.resolve({ ...policy, loginMethods: [] });
  expect(await overtaken).toMatchObject({ loginMethods: [] });
  expect(await desk.readRememberedLogin()).toMatchObject({ username: "Ann", hasPassword: true });
});

test("a login keeps nothing when the memory was cleared or the policy read anew meanwhile", async () => {
  const desk = await annsDesk();
  const before = await desk.stored();
  const signInAsBob = async (meanwhile: () => Promise<unknown>) => {
    desk.answers["sessions"] = () => meanwhile().then(() => testLoginSession());
    await desk.loginWithPassword({ username: "Bob", password: "pw", remember: both });
  };
  await signInAsBob(() => desk.loadLoginPolicy());
  expect(await desk.stored()).toBe(before);
  await signInAsBob(() => desk.clearRememberedLogin(false));
  expect(await desk.stored()).toBe("");
});

test("a remembered login that is cleared or forbidden while it is read is neither told nor used", async () => {
  const desk = await annsDesk();
  const { decrypt } = desk.keyring;
  const meanwhile = (action: () => Promise<unknown>) => {
    desk.keyring.decrypt = async (bytes) => {
      await action();
      return decrypt(bytes);
    };
  };
  const login = () => desk.loginWithPassword({ username: "Ann", password: "", remember: saved });
  meanwhile(() => desk.loadLoginPolicy());
  expect(await desk.readRememberedLogin()).toEqual({});
  await expect(login()).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  meanwhile(() => desk.clearRememberedLogin(true));
  await expect(login()).rejects.toThrow("IDENTITY_PASSWORD_INVALID");
  expect(desk.asked).toEqual([]);
  expect(await desk.stored()).toBe('{"account":"Ann"}');
});

test("without a keyring only the name is remembered", async () => {
  const desk = await annsDesk();
  desk.keyring.available = async () => false;
  const remembered = { username: "Ann", passwordAvailable: false, hasPassword: false };
  expect(await desk.readRememberedLogin()).toEqual(remembered);
  await desk.loginWithPassword({ username: "Ann", password: "pw", remember: both });
  expect(await desk.stored()).toBe('{"account":"Ann"}');
});
