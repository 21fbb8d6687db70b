/*
 * Exercises the login operations end to end against a local HTTP server whose answers each test
 * scripts. A test builds its own fixture, calls operations on it and then compares the outcome,
 * often together with the request bodies that reached the server and the session that was stored.
 * Many cases check that bad input stops before a request is sent, or that a refused login leaves
 * nothing stored.
 */
import { expect, test } from "vitest";
import { testLoginSession } from "../../../../shared/testing/loginSession.ts";
import {
  DEVELOPMENT_DESKTOP_IDENTITY,
  PRODUCTION_DESKTOP_IDENTITY,
} from "../../../shell/applicationIdentity.ts";
import { createLoopbackDevelopmentCodeReader } from "./developmentCodes.ts";
import { loginFixture, refuse } from "./testing/loginFixture.ts";

const challengeId = "0198a4f0-0000-7000-8000-000000000001";
const challenge = {
  challengeId,
  expiresAt: "2200-01-01T00:05:00Z",
  resendAt: "2200-01-01T00:01:00Z",
};

test("a code goes to the address as it is written everywhere, and signs in", async () => {
  // The extra field `more` must be dropped from the result, and the rejecting code reader must not
  // make the request fail.
  const fixture = await loginFixture(
    { "email-codes": () => ({ ...challenge, more: 1 }), "email-codes:verify": () => testLoginSession() },
    { readDevelopmentCode: () => Promise.reject(new Error("NO_CODE")) },
  );
  expect(await fixture.requestCode("  Ann@Example.COM ")).toEqual({ ...challenge, email: "ann@example.com" });
  expect(await fixture.verifyCode(challengeId, "123456")).toMatchObject({ authenticated: true });
  expect(fixture.storedLogin()).toEqual(testLoginSession());
  expect(fixture.requests).toEqual([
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
  const fixture = await loginFixture({
    "email-codes:resend": () => ({ ...challenge, challengeId: "c".repeat(201) }),
  });
  await expect(fixture.resendCode(address)).rejects.toThrow(code);
  // A bad address is caught before anything is sent; the longest good one does reach the server
  // once.
  expect(fixture.requests).toHaveLength(code === "DESKTOP_AUTH_EMAIL_INVALID" ? 0 : 1);
});

test("only six-digit codes are submitted, and a rejection says what is wrong with them", async () => {
  const fixture = await loginFixture({
    "email-codes:verify": refuse("IDENTITY_CODE_INVALID", { reason: "EXPIRED" }),
  });
  // The last entry has six full-width digits, which must not pass as ASCII ones.
  for (const proof of ["12345", "1234567", "12345a", "１２３４５６"]) {
    await expect(fixture.verifyCode(challengeId, proof)).rejects.toThrow("DESKTOP_AUTH_PROOF_INVALID");
  }
  expect(fixture.requests).toEqual([]);
  // The reason `EXPIRED` from the error details becomes the message key after the colon.
  await expect(fixture.verifyCode(challengeId, "123456")).rejects.toThrow(
    "DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired",
  );
});

test("only a developer's own control plane is asked for codes", async () => {
  const fixture = await loginFixture({ [challengeId]: () => ({ code: "123456" }) });
  const reader = (baseUrl: string, identity = DEVELOPMENT_DESKTOP_IDENTITY) =>
    createLoopbackDevelopmentCodeReader(baseUrl, identity, fetch);
  const read = reader(`${fixture.baseUrl}/`);
  expect(await read?.(challengeId)).toBe("123456");
  // The server has no handler called `policy` and would answer with an empty body; the reader
  // gives undefined instead of throwing.
  expect(await read?.("policy")).toBeUndefined();
  expect(reader(fixture.baseUrl, PRODUCTION_DESKTOP_IDENTITY)).toBeUndefined();
  // Refused in turn are https, a host that isn't loopback, a user name in the URL, and an empty
  // query. `URL.search` is empty for that last one, so looking at it alone would miss the question
  // mark.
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
  const fixture = await loginFixture({ sessions: refuse("IDENTITY_PASSWORD_CHANGE_REQUIRED") });
  expect(await fixture.loginWithPassword({ username: "ann", password: "old" })).toEqual({
    changeRequired: true,
  });
  expect(fixture.storedLogin()).toBeUndefined();
});

test("a login that breaks the rules is not kept", async () => {
  const fixture = await loginFixture({ sessions: () => testLoginSession({ accessToken: "short" }) });
  const login = fixture.loginWithPassword({ username: "ann", password: "pw" });
  await expect(login).rejects.toThrow("DESKTOP_AUTH_SESSION_INVALID");
  expect(fixture.storedLogin()).toBeUndefined();
});

test("a recovery goes on only after a plain yes", async () => {
  // The string "true" is truthy but isn't a yes. The handler reads the variable at each request,
  // so the later assignment changes the next answer.
  let verified: unknown = "true";
  const fixture = await loginFixture({ "recoveries:verify": () => ({ verified }) });
  await expect(fixture.verifyPasswordRecovery("r1", "123456")).rejects.toThrow("IDENTITY_CODE_INVALID");
  verified = true;
  await fixture.verifyPasswordRecovery("r1", "123456");
});
