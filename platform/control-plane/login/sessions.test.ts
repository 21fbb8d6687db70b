/*
 * Tests how the tokens of a login session are replaced, expire and are revoked, through the client
 * of a control plane started for each test. In what start returns, `use` presents an access token
 * and `refresh` a refresh token. The first use of a new pair matters to the order of steps,
 * because it is what invalidates the pairs before it.
 */
import { expect, test } from "vitest";
import { startTestControlPlane } from "../testing/controlPlane.ts";
import { deleteAccount, disableAccount } from "./accounts.ts";

const MINUTE_MS = 60_000;
const invalid = { code: "IDENTITY_TOKEN_INVALID", status: 401 };

async function start() {
  const { client, signIn, ...rest } = await startTestControlPlane();
  const session = signIn("lin@example.com");
  return {
    ...rest,
    client,
    session,
    refresh: (refreshToken: string) => client.refreshSessionV1({ secret: refreshToken }),
    use: (accessToken: string) => client.bindDesktopSessionV2(accessToken),
  };
}

test("a refresh replaces both tokens and keeps the session", async () => {
  const { session, refresh, use, wait } = await start();
  await use(session.accessToken);
  // Exactly the lifetime of an access token, which is already expired at its last millisecond.
  wait(15 * MINUTE_MS);
  await expect(use(session.accessToken)).rejects.toMatchObject(invalid);

  const next = await refresh(session.refreshToken);
  expect(next).toMatchObject({ sessionId: session.sessionId, actorId: session.actorId, version: 2 });
  expect([next.accessToken, next.refreshToken]).not.toContain(session.accessToken);
  await use(next.accessToken);
});

test("a refresh whose response was lost can be repeated until a new token was used", async () => {
  const { session, refresh, use, wait } = await start();
  const lost = await refresh(session.refreshToken);
  // Works because no token of the lost pair was used: the first refresh token is still valid.
  const next = await refresh(session.refreshToken);
  // Settles the session on this pair. The lost pair is replaced and its access token expires at
  // once.
  await use(next.accessToken);
  await expect(use(lost.accessToken)).rejects.toMatchObject(invalid);

  // A delayed first attempt gets no tokens, and signs nobody out.
  await expect(refresh(session.refreshToken)).rejects.toMatchObject(invalid);
  // The repeated refresh came within the grace period, so the session is still open.
  await use(next.accessToken);

  // Reaches the end of the grace period exactly, which counts as over.
  wait(MINUTE_MS);
  // Two have tokens of this session now, and only one can be its owner.
  await expect(refresh(session.refreshToken)).rejects.toMatchObject(invalid);
  // The rejected refresh has deleted the session, and its tokens went with it, even those of the
  // rightful pair.
  await expect(use(next.accessToken)).rejects.toMatchObject(invalid);
  await expect(refresh(next.refreshToken)).rejects.toMatchObject(invalid);
});

test("a login expires after thirty days without a refresh", async () => {
  const { session, refresh, wait } = await start();
  // The refresh token has to expire later than now, so thirty days to the millisecond are too
  // many.
  wait(30 * 24 * 60 * MINUTE_MS);
  await expect(refresh(session.refreshToken)).rejects.toMatchObject(invalid);
});

test("signing out ends this session alone, also with an access token that has expired", async () => {
  const { client, session, refresh, wait } = await start();
  const { sessionId, accessToken, refreshToken } = session;
  const other = await client.refreshSessionV1({ secret: refreshToken });
  await expect(client.logoutV1({ sessionId: "another" }, accessToken)).rejects.toMatchObject({
    code: "IDENTITY_SESSION_NOT_FOUND",
  });
  wait(60 * MINUTE_MS);
  // This token is from the first pair and expired 45 minutes ago, yet it still names its session.
  await client.logoutV1({ sessionId }, accessToken);
  // The newer pair belongs to the same session and ends with it.
  await expect(refresh(other.refreshToken)).rejects.toMatchObject(invalid);
});

test.each([
  ["disabled", disableAccount],
  ["deleted", deleteAccount],
])("a %s account is signed out everywhere", async (_name, close) => {
  const { plane, session, refresh, use } = await start();
  close(plane, session.actorId);
  await expect(use(session.accessToken)).rejects.toMatchObject(invalid);
  await expect(refresh(session.refreshToken)).rejects.toMatchObject(invalid);
});
