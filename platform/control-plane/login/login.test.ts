/*
 * Runs the login module in a test control plane and signs in through the same clients that a
 * desktop would use. Each test calls start() for a plane of its own, with helpers that ask for
 * codes, read them back, solve puzzles and log in. Time passes through wait(), so expiry and locks
 * need no real delay. Some tests set passwords or disable accounts directly on the plane to reach
 * a state before going through the clients.
 */
import { createControlPlaneClient, createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { withDesktopKey } from "@corvane/client-sdk/controlPlane/desktopKey.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { createProductPasswordLoginClient } from "@corvane/client-sdk/passwordLogin/client.ts";
import { expect, test, vi } from "vitest";
import { startTestControlPlane } from "../testing/controlPlane.ts";
import { disableAccount, findAccountByEmail } from "./accounts.ts";
import { login } from "./login.ts";
import { newPasswordHash, setPassword } from "./passwords.ts";

/** Shows the letters to the test, which has no eyes. */
vi.mock(import("./puzzleImage.ts"), async (original) => ({
  ...(await original()),
  drawPuzzle: (letters) => letters,
}));

const MINUTE_MS = 60_000;
const clientFingerprint = "desktop-1";
const email = "lin@example.com";

async function start() {
  const started = await startTestControlPlane([login]);
  const { plane, client, fetchAsDesktop } = started;
  // Needs the desktop's fetch: EmailCodes.read returns undefined to any other caller, which the
  // handler turns into a 404.
  const direct = createOperationClient(directOperations, {
    baseUrl: plane.baseUrl(),
    surface: "test",
    fetch: fetchAsDesktop,
  });
  const passwords = createProductPasswordLoginClient(plane.baseUrl(), fetchAsDesktop);
  return {
    ...started,
    passwords,
    readCode: async (challengeId: string) => (await direct.readDevelopmentEmailCode(challengeId)).code,
    requestCode: () => client.requestEmailCodeV1({ email, clientFingerprint }),
    verify: (challengeId: string, proof: string) => client.verifyEmailCodeV1({ challengeId, proof }),
    // A ticket holds only for the context in which the puzzle was solved. logIn below uses
    // "run-1", so that is the default, and another context yields a ticket it must refuse.
    solvePuzzle: async (context = "run-1") => {
      const puzzle = await passwords.puzzle(email, context);
      if (puzzle.required === false) throw new Error("There is no puzzle to solve.");
      const { challengeId, image } = puzzle;
      const answer = { username: email, challengeId, code: image.toLowerCase() };
      return (await passwords.verifyPuzzle(answer, context)).puzzleTicket;
    },
    logIn: (password: string, more?: { newPassword?: string; puzzleTicket?: string }) =>
      passwords.login({ username: email, password, ...more }, "run-1"),
  };
}

/**
 * Codes are random, so a fixed guess could be right by chance. If the code is 123456 the guess
 * becomes 654321, otherwise it is 123456.
 */
const wrong = (code: string) => (code === "123456" ? "654321" : "123456");

test("an e-mail code signs in once, to the same account each time", async () => {
  const { readCode, requestCode, verify, wait } = await start();
  const first = await requestCode();
  const code = await readCode(first.challengeId);
  const session = await verify(first.challengeId, code);
  // Spending took the challenge away, so the right code now gets the same EXPIRED as an unknown
  // id, not MISMATCH.
  await expect(verify(first.challengeId, code)).rejects.toMatchObject({ details: { reason: "EXPIRED" } });

  // After 60 seconds sentAt + RESEND_MS is no longer later than now, so the next request makes a
  // new challenge.
  wait(MINUTE_MS);
  const second = await requestCode();
  const again = await verify(second.challengeId, await readCode(second.challengeId));
  expect(again.actorId).toBe(session.actorId);
  expect(again.sessionId).not.toBe(session.sessionId);
});

test("codes are told only to the platform's own desktop; elsewhere its owner passes them on", async () => {
  const { plane, verify } = await start();
  // Keeps the message to the owner out of the test output and records it, as it is the only place
  // where this code can be read.
  const terminal = vi.spyOn(console, "error").mockReturnValue();
  const elsewhere = { baseUrl: plane.baseUrl(), surface: "test" };
  const { requestEmailCodeV1 } = createControlPlaneClient(elsewhere);
  const { challengeId, isPassedOn } = await requestEmailCodeV1({ email, clientFingerprint: "desktop-2" });
  expect(isPassedOn).toBe(true);
  // Knowing the challenge's id is not enough: neither key makes the caller the platform's own
  // desktop.
  for (const key of ["", "guessed"]) {
    const { readDevelopmentEmailCode } = createOperationClient(directOperations, {
      ...elsewhere,
      fetch: withDesktopKey(key, fetch),
    });
    await expect(readDevelopmentEmailCode(challengeId)).rejects.toThrow("IDENTITY_CODE_NOT_FOUND");
  }
  const recovery = createProductPasswordLoginClient(plane.baseUrl(), fetch).requestRecovery(
    email,
    "desktop-2",
  );
  expect(await recovery).not.toHaveProperty("developmentCode");

  const lines = terminal.mock.calls.map(String);
  // Two lines, although address and fingerprint are the same and no minute has passed: send() also
  // compares the purpose, so recovery gets a challenge of its own.
  expect(lines).toEqual([
    expect.stringMatching(/^lin@example.com wants to sign in.* \d{6}\.$/),
    expect.stringMatching(/^lin@example.com wants to set a new password.* \d{6}\.$/),
  ]);
  const { accessToken } = await verify(challengeId, /\d{6}/.exec(lines[0] ?? "")?.[0] ?? "");
  expect(accessToken).toBeTruthy();
});

test("a wrong code reports the remaining attempts, and after the last the right one is refused too", async () => {
  const { readCode, requestCode, verify } = await start();
  const { challengeId } = await requestCode();
  const code = await readCode(challengeId);
  const refusals = [];
  // Five wrong guesses leave 4, 3, 2, 1 and 0 attempts, and the fifth already reports EXHAUSTED.
  // The sixth proof is right, but prove() checks the attempts before it compares the code.
  for (const proof of [...Array.from({ length: 5 }, () => wrong(code)), code]) {
    refusals.push(await verify(challengeId, proof).catch(({ details }: { details: unknown }) => details));
  }
  expect(refusals).toEqual([
    ...[4, 3, 2, 1].map((attemptsLeft) => ({ reason: "MISMATCH", attemptsLeft })),
    { reason: "EXHAUSTED" },
    { reason: "EXHAUSTED" },
  ]);
});

test("a code is sent again after a minute, and is good for ten", async () => {
  const { client, readCode, requestCode, verify, wait } = await start();
  const first = await requestCode();
  // Somebody who went back and forth on the screen still has the first one coming.
  expect(await requestCode()).toEqual(first);
  const resend = () => client.resendEmailCodeV1({ email, clientFingerprint });
  // Unlike the repeated request above, a resend within the minute is refused, since send() gets
  // isAgain as true.
  await expect(resend()).rejects.toMatchObject({ code: "IDENTITY_RATE_LIMITED" });
  wait(MINUTE_MS);
  expect((await resend()).challengeId).not.toBe(first.challengeId);
  // Read before the wait, because an expired challenge gives no code. It also shows that a resend
  // leaves the first code in place.
  const code = await readCode(first.challengeId);
  // One minute has passed already, so this makes ten: the first challenge's whole lifetime. The
  // one sent again would have a minute left.
  wait(9 * MINUTE_MS);
  await expect(verify(first.challengeId, code)).rejects.toMatchObject({ details: { reason: "EXPIRED" } });
});

test("whoever reads an address's mail sets its password, which ends older logins", async () => {
  const { client, passwords, logIn, readCode, signIn } = await start();
  const old = signIn(email);
  const recovery = await passwords.requestRecovery(` ${email.toUpperCase()} `, clientFingerprint);
  const { challengeId, developmentCode: proof = "" } = recovery;
  expect(recovery.maskedEmail).toBe("l***@example.com");
  await expect(passwords.verifyRecovery(challengeId, wrong(proof))).rejects.toMatchObject({
    code: "IDENTITY_CODE_INVALID",
  });
  // Verifying must not spend the code, as completeRecovery sends the same challenge and proof
  // again.
  expect(await passwords.verifyRecovery(challengeId, proof)).toEqual({ verified: true });
  // A recovery code cannot be used to sign in.
  await expect(
    client.verifyEmailCodeV1({ challengeId, proof: await readCode(challengeId) }),
  ).rejects.toMatchObject({ code: "IDENTITY_CODE_INVALID" });

  const set = (newPassword: string) => passwords.completeRecovery({ challengeId, proof, newPassword });
  // A refused password must leave the code usable: the third call succeeds with the same proof,
  // and only then is the code spent.
  await expect(set("short")).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_TOO_SHORT" });
  await expect(set("Password123!")).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_POLICY_INVALID" });
  await set("grüne Wolken");
  await expect(set("blaue Wolken")).rejects.toMatchObject({ code: "IDENTITY_CODE_EXPIRED" });
  await expect(client.refreshSessionV1({ secret: old.refreshToken })).rejects.toThrow();
  // In NFD the ü is a u followed by a combining mark. Hashing normalizes to NFKC, so both
  // spellings are the same password.
  expect((await logIn("grüne Wolken".normalize("NFD"))).actorId).toBe(old.actorId);
});

test("after a wrong password a puzzle comes first, whether or not anybody has the name", async () => {
  const { passwords, plane, signIn } = await start();
  setPassword(plane, signIn(email).actorId, await newPasswordHash(plane, "grüne Wolken", email));
  // Both names have to get the same answers at every step. A difference would tell a stranger
  // which addresses have an account.
  for (const username of [email, "nobody@example.com"]) {
    const puzzle = () => passwords.puzzle(username, "run-1");
    const logIn = (puzzleTicket?: string) =>
      passwords.login({ username, password: "wrong", ...(puzzleTicket && { puzzleTicket }) }, "run-1");
    expect(await puzzle()).toEqual({ required: false });
    await expect(logIn()).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_INVALID" });
    await expect(logIn()).rejects.toMatchObject({ code: "IDENTITY_PUZZLE_REQUIRED" });
    await expect(logIn("made-up")).rejects.toMatchObject({ code: "IDENTITY_PUZZLE_EXPIRED" });
    expect(await puzzle()).toMatchObject({ required: true, kind: "CODE" });
  }
});

test("a solved puzzle is good for one login, and ten wrong passwords lock the name for a while", async () => {
  const { logIn, passwords, plane, signIn, solvePuzzle, wait } = await start();
  setPassword(plane, signIn(email).actorId, await newPasswordHash(plane, "grüne Wolken", email));
  await expect(logIn("wrong")).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_INVALID" });

  const puzzleTicket = await solvePuzzle();
  await expect(logIn("wrong", { puzzleTicket })).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_INVALID" });
  // The wrong password before this used up the ticket, so a ticket allows one guess and not a
  // series.
  await expect(logIn("wrong", { puzzleTicket })).rejects.toMatchObject({ code: "IDENTITY_PUZZLE_EXPIRED" });
  const foreign = await solvePuzzle("run-2");
  await expect(logIn("grüne Wolken", { puzzleTicket: foreign })).rejects.toMatchObject({
    code: "IDENTITY_PUZZLE_EXPIRED",
  });

  // The catch covers the login alone. If a puzzle could not be solved, the guess would reject and
  // fail the test.
  const guess = async () => logIn("wrong", { puzzleTicket: await solvePuzzle() }).catch(String);
  // With the wrong password sent without a ticket and the one sent with a fresh ticket, these
  // eight make ten. They run at the same time, so the count must also hold for concurrent logins.
  await Promise.all(Array.from({ length: 8 }, guess));
  // While the name is locked, even the right password is refused.
  await expect(logIn("grüne Wolken")).rejects.toMatchObject({ code: "IDENTITY_ACCOUNT_LOCKED" });
  await expect(passwords.puzzle(email, "run-1")).rejects.toMatchObject({ code: "IDENTITY_ACCOUNT_LOCKED" });
  wait(15 * MINUTE_MS);
  // Works without a ticket: once the lock has ended, the earlier failures no longer call for a
  // puzzle.
  await logIn("grüne Wolken");
});

test("a password that was given to somebody has to be changed first", async () => {
  const { logIn, plane, signIn } = await start();
  // The last argument marks the password as one that must be changed at the next login.
  setPassword(plane, signIn(email).actorId, await newPasswordHash(plane, "for the first day", email), true);
  await expect(logIn("for the first day")).rejects.toMatchObject({
    code: "IDENTITY_PASSWORD_CHANGE_REQUIRED",
  });
  await expect(logIn("for the first day", { newPassword: "for the first day" })).rejects.toMatchObject({
    code: "IDENTITY_PASSWORD_POLICY_INVALID",
  });
  // Changes the password and signs in with one call. The login after it sends no new password,
  // which shows that the mark is gone.
  await logIn("for the first day", { newPassword: "grüne Wolken" });
  await logIn("grüne Wolken");
});

test("a disabled account cannot sign in, and only its owner learns why", async () => {
  const { logIn, plane, readCode, requestCode, signIn, verify } = await start();
  setPassword(plane, signIn(email).actorId, await newPasswordHash(plane, "grüne Wolken", email));
  disableAccount(plane, findAccountByEmail(plane, email)!.id);
  // A disabled account still gets a code. It is refused only after the proof, in accountForEmail,
  // so whoever merely asks learns nothing.
  const { challengeId } = await requestCode();
  await expect(verify(challengeId, await readCode(challengeId))).rejects.toMatchObject({
    code: "IDENTITY_LOGIN_ACCESS_DENIED",
  });
  // Comes before the wrong password on purpose: after a failure this login would be asked for a
  // puzzle instead.
  await expect(logIn("grüne Wolken")).rejects.toMatchObject({ code: "IDENTITY_LOGIN_ACCESS_DENIED" });
  await expect(logIn("wrong")).rejects.toMatchObject({ code: "IDENTITY_PASSWORD_INVALID" });
});
