/*
 * Runs the profile, avatar, token and account-closing operations of whole desktops against a
 * simulated control plane. Most tests start from `member`, which gives a signed-in account with
 * its own workspace; the others set up accounts without one. The network object lets a test count
 * requests, script or hold back a response, or cut the connection, and so reach states that a
 * normal exchange wouldn't show.
 */
import { expect, test, vi } from "vitest";
import type { SignedInState } from "../../../../shared/identity/authState.ts";
import type { DesktopAvatarUpload } from "../../../../shared/identity/types.ts";
import type { RememberedLoginStore } from "../login/rememberedLogin.ts";
import { testDesktops } from "../testing/desktops.ts";

const team = { name: "Team", slug: "team", workItemPrefix: "TEAM" };
/**
 * The signature takes 8 bytes and zeros fill the rest, so `png(100)` is 8 + 92 bytes. Latin-1
 * keeps `\x89` as one byte, where UTF-8 would make it two.
 */
const png = (bytes: number) =>
  Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), Buffer.alloc(bytes - 8)]);
/**
 * A string is used as the content unchanged, which allows malformed base64; a buffer is encoded
 * first.
 */
const picture = (content: Buffer | string, mediaType = "image/png"): DesktopAvatarUpload => ({
  fileName: "me.png",
  mediaType,
  content: typeof content === "string" ? content : content.toString("base64"),
});

async function member() {
  const desktops = await testDesktops();
  const desktop = await desktops.signedIn("lin@example.com");
  const { currentWorkspaceId = "" } = (await desktop.createWorkspace(team)) as SignedInState;
  return { ...desktops, desktop, workspaceId: currentWorkspaceId };
}

test("an account without a workspace keeps its whole profile itself", async () => {
  const { signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const change = {
    displayName: " 林 ",
    locale: "ja-JP",
    appearance: "dark",
    avatarPreset: "member-03",
  } as const;
  // The name comes back trimmed, and the gender that wasn't given is reported as unspecified.
  const saved = { ...change, displayName: "林", gender: "UNSPECIFIED" };
  expect(await desktop.updateProfile(change)).toMatchObject(saved);
  expect(await desktop.status()).toMatchObject(saved);
  const withPicture = desktop.updateProfile({ ...change, avatar: picture(png(100)) });
  await expect(withPicture).rejects.toThrow("DESKTOP_PROFILE_AVATAR_WORKSPACE_REQUIRED");
});

test("a member's name is saved on what the form has shown, and the rest stays saved without it", async () => {
  const { desktop, workspaceId } = await member();
  const { displayName, memberVersion, syncKey } = await desktop.loadAccountPreferences(workspaceId);
  expect([displayName, memberVersion]).toEqual(["lin", 1]);
  // An unchanged name needs no member version and leaves it at 1.
  expect(await desktop.updateProfile({ displayName, appearance: "dark" })).toMatchObject({ memberVersion });
  // A new name does need the version that the form was loaded with, or it could overwrite a change
  // the user never saw.
  await expect(desktop.updateProfile({ displayName: "林" })).rejects.toThrow(
    "DESKTOP_PROFILE_MEMBER_VERSION_REQUIRED",
  );
  expect(await desktop.updateProfile({ displayName: "林", memberVersion })).toMatchObject({
    memberVersion: 2,
  });
  // `memberVersion` is still 1 here, while the save above has raised the stored one to 2. The new
  // name is therefore refused, but gender and appearance are saved, which is why the error speaks
  // of a partial save.
  const outdated = { displayName: "梅", memberVersion, gender: "FEMALE", appearance: "light" } as const;
  await expect(desktop.updateProfile(outdated)).rejects.toThrow("DESKTOP_PROFILE_PARTIAL_SAVE");
  const shown = { displayName: "林", gender: "FEMALE", appearance: "light" };
  expect(await desktop.status()).toMatchObject(shown);
  const preferences = await desktop.loadAccountPreferences(workspaceId);
  expect(preferences).toMatchObject({ ...shown, sendBehavior: "ENTER" });
  // The key differs after a change and stays the same between two reads with no change in between.
  expect(preferences.syncKey).not.toBe(syncKey);
  expect((await desktop.loadAccountPreferences(workspaceId)).syncKey).toBe(preferences.syncKey);
});

test("a changed profile is shown also at the next start without network", async () => {
  const { desktop, network } = await member();
  await desktop.updateProfile({ displayName: "lin", locale: "en-US", avatarPreset: "member-08" });
  // From here on, `restore` can only answer from what the desktop has kept itself.
  network.isDown = true;
  expect(await desktop.restore()).toMatchObject({ locale: "en-US", avatarPreset: "member-08" });
});

test("the signed-in state is read again only when another device has changed the profile", async () => {
  const { client, desktop, network } = await member();
  // Gives the number of workspace list requests caused by one load of the preferences followed by
  // one status call.
  const readings = async () => {
    const before = network.count("/v1/me/workspaces");
    await desktop.loadAccountPreferences();
    await desktop.status();
    return network.count("/v1/me/workspaces") - before;
  };
  expect(await readings()).toBe(0);
  const { actorId, accessToken } = await desktop.requireSession();
  // The direct client call bypasses the desktop, as a change made on another device would. The
  // quoted 1 is the tag of the profile version being replaced.
  await client.updateUserV1('"1"', actorId, { locale: "ko-KR" }, accessToken);
  expect(await readings()).toBe(1);
  expect(await desktop.status()).toMatchObject({ locale: "ko-KR" });
});

// The limit is 2 × 1024 × 1024 = 2,097,152 bytes, and the last row has one more. The line break
// needs its own check because Node's base64 decoding skips white space without complaint.
test.each<[string, DesktopAvatarUpload, string]>([
  ["another type", picture(png(100), "image/gif"), "TYPE_INVALID"],
  ["line breaks in its content", picture("AAAA\nAAA"), "CONTENT_INVALID"],
  ["nothing in it", picture(""), "SIZE_INVALID"],
  ["a byte too many", picture(png(2 * 1024 * 1024 + 1)), "SIZE_INVALID"],
])("a picture with %s is refused", async (_, avatar, code) => {
  const { desktop } = await member();
  const change = desktop.updateProfile({ displayName: "lin", avatar });
  await expect(change).rejects.toThrow(`DESKTOP_PROFILE_AVATAR_${code}`);
});

test("pictures go to the control plane only, whatever an authorisation says", async () => {
  const { desktop, network, workspaceId } = await member();
  const { tenantId } = ((await desktop.status()) as SignedInState).workspaces[0]!;
  const uploads = `/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/avatar-uploads`;
  const largest = picture(png(2 * 1024 * 1024));
  const settings = { ...team, description: "", agentContext: "" };
  // Both settings are equal except for the avatar, so the picture is the only change. At exactly 2
  // MiB it is still accepted.
  expect(
    await desktop.updateWorkspace(workspaceId, { ...settings, avatar: largest }, settings),
  ).toMatchObject({ workspaces: [{ avatar: { tenantId } }] });

  const change = () => desktop.updateProfile({ displayName: "lin", avatar: largest });
  // Refused in turn are another host, a path that isn't for uploads, and a URI that looks relative
  // but whose leading `//x` names a host.
  for (const uploadUri of [
    "https://elsewhere.example/v1/files/uploads/1",
    "/v1/files/downloads/1",
    "//x/v1/files/uploads/",
  ]) {
    network.next(`${uploads}:authorize`, () => Response.json({ uploadId: "1", uploadUri }));
    await expect(change()).rejects.toThrow("DESKTOP_PROFILE_AVATAR_RESPONSE_INVALID");
  }
  // A detail in the form of a code is passed on. Free text, which may contain personal data such
  // as an address, gives the general code instead.
  for (const [detail, code] of [
    ["QUOTA_EXCEEDED", "QUOTA_EXCEEDED"],
    ["No room for lin@example.com", "DESKTOP_PROFILE_AVATAR_AUTHORIZE_FAILED"],
  ]) {
    network.next(`${uploads}:authorize`, () => Response.json({ detail }, { status: 409 }));
    await expect(change()).rejects.toThrow(code);
  }
});

test("tokens for programs are issued, renewed and revoked", async () => {
  const { desktop, network, plane } = await member();
  const request = { name: " Build ", scopes: ["REPOSITORY_READ"], expiryDays: 90 } as const;
  const issued = await desktop.createPersonalToken(request);
  // 90 × 86,400,000 is 7,776,000,000 ms. The exact comparison works only because the control
  // plane's clock is the one being read.
  expect(Date.parse(issued.expiresAt) - plane.now()).toBe(90 * 86_400_000);
  const listed = async () => (await desktop.loadAccountSettings()).tokens;
  expect(await listed()).toMatchObject([{ id: issued.id, name: "Build", version: 1 }]);
  // The token itself is handed out when it is issued, and the list must not reveal it again.
  expect(JSON.stringify(await listed())).not.toContain(issued.token);
  network.next("/v1/me/tokens", () => Response.json([{ id: issued.id }]));
  await expect(listed()).rejects.toThrow("DESKTOP_PERSONAL_TOKEN_SCOPE_INVALID");
  const renewed = await desktop.renewPersonalToken(issued.id);
  // A renewal without a period gives 30 days, not the 90 that the token was issued with.
  expect(Date.parse(renewed.expiresAt) - plane.now()).toBe(30 * 86_400_000);
  await desktop.revokePersonalToken(issued.id);
  // Revoking a second time must succeed quietly, whereas renewing a revoked token is an error with
  // its own code.
  await desktop.revokePersonalToken(issued.id);
  await expect(desktop.renewPersonalToken(issued.id)).rejects.toThrow("DESKTOP_PERSONAL_TOKEN_REVOKED");
  await expect(desktop.renewPersonalToken("other")).rejects.toThrow("DESKTOP_PERSONAL_TOKEN_NOT_FOUND");
});

test("closing the account signs out, unless the control plane names another one", async () => {
  const { desktop, network, signedIn } = await member();
  const { actorId } = await desktop.requireSession();
  // The response names a different account, so `closeAccount` throws before it clears the session,
  // and the user stays signed in.
  network.next(`/v1/users/${actorId}`, () => Response.json({ id: "somebody" }));
  await expect(desktop.deleteAccount()).rejects.toThrow("DESKTOP_PROFILE_RESPONSE_INVALID");
  expect(await desktop.localSessionIdentity()).toMatchObject({ actorId });

  const other = await signedIn("wu@example.com");
  expect(await other.disableAccount()).toEqual({ authenticated: false });
  await expect(other.localSessionIdentity()).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
});

test("only a deleted account's remembered login is forgotten", async () => {
  const { start, signIn } = await testDesktops();
  const clear = vi.fn(async () => undefined);
  // Only `clear` is provided, since closing an account needs nothing else from the store.
  const desktop = start({ rememberedLogin: { clear } as unknown as RememberedLoginStore });
  await desktop.saveSession(signIn("lin@example.com"));
  await desktop.disableAccount();
  // A disabled account keeps its data, and its remembered name and password stay too.
  expect(clear).not.toHaveBeenCalled();
  await desktop.saveSession(signIn("wu@example.com"));
  await desktop.deleteAccount();
  // The two arguments remove the account name and the password.
  expect(clear).toHaveBeenCalledExactlyOnceWith(true, true);
});

test("a late response to deleting the account leaves the next account signed in", async () => {
  const { desktop, network, signIn } = await member();
  const response = network.hold(`/v1/users/${(await desktop.requireSession()).actorId}`);
  const deletion = desktop.deleteAccount();
  // The deletion must have sent its request before the next account signs in; otherwise it could
  // pick up the new session and delete the wrong account.
  await response.reached;
  const next = signIn("wu@example.com");
  await desktop.saveSession(next);
  response.release();
  // Once released, the deletion finds that the session belongs to another actor. It rejects
  // instead of reporting "signed out", which would sign out the new user.
  await expect(deletion).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  expect(await desktop.localSessionIdentity()).toMatchObject({ actorId: next.actorId });
});
