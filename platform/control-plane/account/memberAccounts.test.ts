import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

test("a password is set once without the old one, and each change ends the other sessions", async () => {
  const { client, scope, signIn } = await startTestWorkspace();
  const { workspaceId, actorId, accessToken } = scope;
  const elsewhere = signIn("owner@example.com");
  const change = (currentPassword: string, newPassword: string) =>
    client.changePasswordV1(workspaceId, { currentPassword, newPassword }, accessToken);

  await expect(change("", "short")).rejects.toThrow("IDENTITY_PASSWORD_TOO_SHORT");
  await change("", "amber-kettle-41");
  expect(await client.queryMemberAccountsV1(workspaceId, [actorId], accessToken)).toMatchObject({
    [actorId]: { hasPassword: true },
  });
  await expect(client.getProfileV1(elsewhere.accessToken)).rejects.toThrow("IDENTITY_TOKEN_INVALID");

  await change("amber-kettle-41", "violet-ladder-73");
  for (let attempt = 0; attempt < 10; attempt += 1) {
    await expect(change("amber-kettle-41", "copper-window-58")).rejects.toThrow(
      "IDENTITY_CURRENT_PASSWORD_INVALID",
    );
  }
  await expect(change("violet-ladder-73", "copper-window-58")).rejects.toThrow("IDENTITY_RATE_LIMITED");
});
