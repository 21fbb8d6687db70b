import { expect, test } from "vitest";
import { testLoginSession } from "../../../../shared/testing/loginSession.ts";
import {
  DEVELOPMENT_DESKTOP_IDENTITY,
  PRODUCTION_DESKTOP_IDENTITY,
} from "../../../shell/applicationIdentity.ts";
import { createLoopbackDevelopmentCodeReader } from "./developmentCodes.ts";
import { loginDesk, refuse } from "./testing/loginDesk.ts";

const challengeId = "0198a4f0-0000-7000-8000-000000000001";
const challenge = {
  challengeId,
  expiresAt: "2200-01-01T00:05:00Z",
  resendAt: "2200-01-01T00:01:00Z",
};

test("a code goes to the address as it is written everywhere, and signs in", async () => {
  const desk = await loginDesk(
    { "email-codes": () => ({ ...challenge, more: 1 }), "email-codes:verify": () => testLoginSession() },
    { readDevelopmentCode: () => Promise.reject(new Error("NO_CODE")) },
  );
  expect(await desk.requestCode("  Ann@Example.COM ")).toEqual({ ...challenge, email: "ann@example.com" });
  expect(await desk.verifyCode(challengeId, "123456")).toMatchObject({ authenticated: true });
  expect(desk.storedLogin()).toEqual(testLoginSession());
  expect(desk.asked).toEqual([
    { email: "ann@example.com", clientFingerprint: "desktop-1" },
    { challengeId, proof: "123456" },
  ]);
});

test.each([
  ["ann", "DESKTOP_AUTH_EMAIL_INVALID"],
  ["ann@example", "DESKTOP_AUTH_EMAIL_INVALID"],
  ["ann lee@example.com", "DESKTOP_AUTH_EMAIL_INVALID"],
  [`${"a".repeat(243)}@example.com`, "DESKTOP_AUTH_EMAIL_INVALID"],
  [`${"a".repeat(242)}@example.com`, "DESKTOP_AUTH_CHALLENGE_INVALID"],
])("the address %s fails with %s", async (address, code) => {
  const desk = await loginDesk({
    "email-codes:resend": () => ({ ...challenge, challengeId: "c".repeat(201) }),
  });
  await expect(desk.resendCode(address)).rejects.toThrow(code);
  expect(desk.asked).toHaveLength(code === "DESKTOP_AUTH_EMAIL_INVALID" ? 0 : 1);
});

test("only six digits are worth asking about, and a refusal says what is wrong with them", async () => {
  const desk = await loginDesk({
    "email-codes:verify": refuse("IDENTITY_CODE_INVALID", { reason: "EXPIRED" }),
  });
  for (const proof of ["12345", "1234567", "12345a", "１２３４５６"]) {
    await expect(desk.verifyCode(challengeId, proof)).rejects.toThrow("DESKTOP_AUTH_PROOF_INVALID");
  }
  expect(desk.asked).toEqual([]);
  await expect(desk.verifyCode(challengeId, "123456")).rejects.toThrow(
    "DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired",
  );
});

test("only a developer's own control plane is asked for codes", async () => {
  const desk = await loginDesk({ [challengeId]: () => ({ code: "123456" }) });
  const reader = (baseUrl: string, identity = DEVELOPMENT_DESKTOP_IDENTITY) =>
    createLoopbackDevelopmentCodeReader(baseUrl, identity, fetch);
  const read = reader(`${desk.baseUrl}/`);
  expect(await read?.(challengeId)).toBe("123456");
  expect(await read?.("policy")).toBeUndefined();
  expect(reader(desk.baseUrl, PRODUCTION_DESKTOP_IDENTITY)).toBeUndefined();
  for (const other of [
    "https://127.0.0.1/",
    "http://example.com",
    "http://a@localhost/",
    "http://localhost/?",
  ]) {
    expect(reader(other)).toBeUndefined();
  }
});

test("an account that must change its password isn't signed in yet", async () => {
  const desk = await loginDesk({ sessions: refuse("IDENTITY_PASSWORD_CHANGE_REQUIRED") });
  expect(await desk.loginWithPassword({ username: "ann", password: "old" })).toEqual({
    changeRequired: true,
  });
  expect(desk.storedLogin()).toBeUndefined();
});

test("a login that breaks the rules is not kept", async () => {
  const desk = await loginDesk({ sessions: () => testLoginSession({ accessToken: "short" }) });
  const login = desk.loginWithPassword({ username: "ann", password: "pw" });
  await expect(login).rejects.toThrow("DESKTOP_AUTH_SESSION_INVALID");
  expect(desk.storedLogin()).toBeUndefined();
});

test("a recovery goes on only after a plain yes", async () => {
  let verified: unknown = "true";
  const desk = await loginDesk({ "recoveries:verify": () => ({ verified }) });
  await expect(desk.verifyPasswordRecovery("r1", "123456")).rejects.toThrow("IDENTITY_CODE_INVALID");
  verified = true;
  await desk.verifyPasswordRecovery("r1", "123456");
});
