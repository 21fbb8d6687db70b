/*
 * Drives the settings tabs through the rendered page, over a fake bridge backed by one mutable
 * `stored` object. openSettings builds the records, the bridge and the shell, shows one tab and
 * returns `stored` together with the spies. A test assigns to `stored` to act as another device or
 * as a changed system permission, then checks the page, the spies and the stored result. The last
 * two tests need no page and call the time zone and avatar helpers directly.
 */
import { byNotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { createTranslator } from "@corvane/localization";
import { avatarFromFile } from "@corvane/product-ui/components/identity/avatarFromFile.ts";
import { timeZoneOptions } from "@corvane/product-ui/productSettings/account/timeZoneOptions.ts";
import { act } from "react";
import { expect, test, vi } from "vitest";
import type {
  DesktopAccountProfile,
  DesktopPersonalToken,
  DesktopProfileUpdate,
} from "../../shared/identity/types.ts";
import type { PersonalPreferences } from "../../shared/productSettings/personalPreferences.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { useBridge } from "../data/pageContext.ts";
import { createRegistry, RegistryContext } from "../routes/registry.tsx";
import { fakeBridge } from "../testing/fakeBridge.ts";
import {
  button,
  field,
  pageText,
  press,
  screen,
  show,
  type,
  user,
  waitFor,
  within,
} from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { productSettingsDomain } from "./domain.ts";
import { useDesktopSendBehavior } from "./sendBehavior.ts";
import { DesktopSettingsPage } from "./SettingsPage.tsx";

const registry = createRegistry([productSettingsDomain]);
// Loaded ahead, so that no test waits for a module to be transformed.
await Promise.all(Object.values(productSettingsDomain.settingsTabs ?? {}).map((load) => load()));

/**
 * The only token in the list. Its id comes back in the renewal test, where the fake answers with a
 * text built from it.
 */
const nightlyToken: DesktopPersonalToken = {
  id: "token-1",
  name: "Nightly",
  scopes: ["REPOSITORY_READ"],
  createdAt: "2026-01-01T00:00:00Z",
  expiresAt: "2026-02-01T00:00:00Z",
  version: 1,
};

/**
 * Prints the send key that the hook reports for a workspace, so that a test can read as text what
 * a composer would use.
 */
const SendKey = ({ workspaceId }: { readonly workspaceId: string }) => (
  <p>{`${workspaceId} sends with ${useDesktopSendBehavior(useBridge().productSettings, workspaceId)}.`}</p>
);

/** The settings page over a small stand-in for the stored records. */
async function openSettings(
  tab: string,
  { role = "OWNER", displayName = "Ann", preferences = {} as Partial<PersonalPreferences> } = {},
) {
  // The handlers below read this object at each call and not once, so an assignment made in the
  // middle of a test is seen by the next request.
  const stored = {
    profile: {
      id: "ann",
      displayName,
      locale: "en-US",
      appearance: "light",
      gender: "UNSPECIFIED",
      memberVersion: 1,
    } as DesktopAccountProfile,
    preferences: {
      aboutMe: "",
      sendBehavior: "ENTER",
      timeZone: "__browser__",
      nativeNotifications: false,
      version: 1,
      ...preferences,
    } as PersonalPreferences,
    permission: "denied" as "denied" | "granted",
  };
  // Leaves the avatar out and merges the rest, so the fields that a change doesn't carry keep
  // their stored value.
  const updateProfile = vi.fn<(change: DesktopProfileUpdate) => DesktopAccountProfile>(
    ({ avatar: _avatar, ...change }) => (stored.profile = { ...stored.profile, ...change }),
  );
  const changePhoneNumber = vi.fn<() => object>(() => ({}));
  const updatePreference = vi.fn<() => object>(() => ({ enabledChannels: byNotificationKind(() => []) }));
  const deleteAccount = vi.fn<() => { authenticated: false }>(() => ({ authenticated: false }));
  const { bridge } = fakeBridge({
    identity: {
      loadAccountSettings: () => ({ profile: stored.profile, tokens: [nightlyToken] }),
      createPersonalToken: () => ({ token: "the-secret-token" }),
      renewPersonalToken: (id) => ({ token: `the-next-${id}` }),
      updateProfile,
      deleteAccount,
    },
    memberships: {
      changePhoneNumber,
      // Accounts are keyed by actor id. The id is taken from the same helper that builds the
      // signed-in state, so that the two match.
      accountCommand: () => ({ [testSignedInState([]).actorId]: { loginAccount: "ann@example.com" } }),
    },
    inbox: {
      // Every kind of notification starts with the in-app channel on and no other.
      getPreferences: () => ({ enabledChannels: byNotificationKind(() => ["IN_APP" as const]) }),
      updatePreference,
    },
    shell: {
      notificationPermission: () => ({ platform: "windows", state: stored.permission, canRequest: false }),
    },
    productSettings: {
      getPersonalPreferences: () => stored.preferences,
      updatePersonalPreferences(_workspaceId, input) {
        const { version } = stored.preferences;
        // A save must name the stored version. With version 2 stored, an input that expects 1
        // throws, while one that expects 2 is kept as version 3.
        if (input.expectedVersion !== version) throw new Error("VERSION_CONFLICT");
        // Fields missing from the input stay as stored. This matters for
        // assistantLearningDirectories, which the common draft doesn't include.
        return (stored.preferences = {
          ...stored.preferences,
          ...input,
          version: version + 1,
        } as PersonalPreferences);
      },
    },
  });
  const { at, shell, navigation } = fakeShell();
  // The workspace list is replaced so that the member gets the requested role, on which the
  // visible tabs and buttons depend.
  const account = { ...testSignedInState(["design"]), workspaces: [testWorkspace("design", { role })] };
  const page = (
    <RegistryContext value={registry}>
      <DesktopSettingsPage />
      <SendKey workspaceId="design" />
      <SendKey workspaceId="other" />
    </RegistryContext>
  );
  // Shows the same page at another tab with the same bridge, so the stored records survive the
  // move.
  const goTo = (next: string) => show(at(`/settings?tab=${next}`, page), { bridge, account, toasts: true });
  await goTo(tab);
  return {
    stored,
    shell,
    navigation,
    goTo,
    updateProfile,
    changePhoneNumber,
    updatePreference,
    deleteAccount,
  };
}

/**
 * "About me" stays disabled until the records have arrived. Typing before that would have no
 * effect, so the profile tests wait here first.
 */
const profileLoaded = () => waitFor(() => expect(field("About me").disabled).toBe(false));

test("a plain member who asks for an administrator's tab gets the general one, read-only", async () => {
  const { navigation } = await openSettings("positions", { role: "MEMBER" });
  await screen.findByRole("heading", { name: "General" });
  expect(field("Name").disabled).toBe(true);
  // The member's view has no such buttons at all, which is stricter than having them disabled.
  for (const label of ["Positions", "Integrations", "Save", "Delete workspace"])
    expect(button(label)).toBeUndefined();
  // Repositories remains open to a plain member, and choosing a tab goes through the shell's
  // navigation.
  await press("Repositories");
  expect(navigation.navigate).toHaveBeenCalledWith("/settings?tab=repositories");
});

test("a profile that another device has changed shows how before it is replaced", async () => {
  const { stored, shell, updateProfile, changePhoneNumber } = await openSettings("profile");
  await profileLoaded();
  await type("About me", "I design");
  await type("Name", "Ann Lee");
  // Acts as another device. It changes one field that is also being edited here, aboutMe, and two
  // that aren't: the send key and, in the profile, the gender.
  const elsewhere = { sendBehavior: "COMMAND_ENTER", aboutMe: "I draw", version: 2 } as const;
  stored.preferences = { ...stored.preferences, ...elsewhere };
  stored.profile = { ...stored.profile, gender: "FEMALE" };

  // The first press finds that aboutMe has changed, shows the other text and sends no profile
  // update. What was typed stays in the form.
  await press("Update profile");
  await screen.findByText(/About me is now: I draw/);
  expect(updateProfile).not.toHaveBeenCalled();
  expect(field("Name").value).toBe("Ann Lee");

  // The second press, made with the other text in view, replaces it. The send key and the gender
  // set elsewhere must survive, since they weren't edited here.
  await press("Update profile");
  await screen.findByText("Profile updated");
  expect(stored.preferences).toMatchObject({ aboutMe: "I design", sendBehavior: "COMMAND_ENTER" });
  expect(stored.profile).toMatchObject({ displayName: "Ann Lee", gender: "FEMALE" });
  expect(shell.updateProfile).toHaveBeenCalledWith(expect.objectContaining({ displayName: "Ann Lee" }));
  // The phone number wasn't touched, so no request is made for it.
  expect(changePhoneNumber).not.toHaveBeenCalled();
});

test("what the assistant learns from is saved while the profile has unsaved edits", async () => {
  const folder = { libraryId: "rules", folderId: "travel", includeChildren: true };
  const named = { ...folder, libraryName: "Rules", folderName: "Travel", available: true };
  const { stored } = await openSettings("profile", {
    preferences: {
      personalAssistantEnabled: true,
      personalAssistant: { id: "mia", name: "Mia", available: true },
      assistantLearningDirectories: [named],
    },
  });
  await profileLoaded();
  await type("About me", "I design");
  // This is the element's own click and not one from user-event, so it is wrapped in act to let
  // React apply the updates before the test goes on.
  await act(async () => screen.getByRole("button", { name: "Remove “Rules / Travel”" }).click());
  await waitFor(() => expect(stored.preferences.assistantLearningDirectories).toEqual([]));
  // Removing the folder has already raised the stored version. One press must still be enough: the
  // page's own save may not be taken for a change from another device.
  await press("Update profile");
  await screen.findByText("Profile updated");
  expect(stored.preferences).toMatchObject({ aboutMe: "I design", assistantLearningDirectories: [] });
});

test("a bad phone number stops the save, and a refused one is reported as a partial save", async () => {
  const { updateProfile, changePhoneNumber } = await openSettings("profile");
  await profileLoaded();
  // The number is checked before anything is sent, so a bad one holds back the name and the other
  // fields too.
  await type("Phone number", "call me");
  await press("Update profile");
  expect(pageText()).toContain("Enter a valid phone number");
  expect(updateProfile).not.toHaveBeenCalled();

  // From here on the number is well formed but the server refuses it. The other parts may be saved
  // by then, so the message speaks of a partial save.
  changePhoneNumber.mockImplementation(() => Promise.reject(new Error("CONTROL_PLANE_HTTP_500")));
  await type("Phone number", "+1 555 010 0000");
  await press("Update profile");
  await screen.findByText(/Not everything could be saved/);
  // The number is sent as typed, spaces included.
  expect(changePhoneNumber).toHaveBeenCalledWith("design", "ann", "+1 555 010 0000");
});

test("an account without a name is not deleted on an empty confirmation", async () => {
  // If the empty name were the text to repeat, an untouched input would already match it. The
  // dialog therefore asks for a fixed word.
  const { shell, deleteAccount } = await openSettings("profile", { displayName: "" });
  await user.click(await screen.findByRole("button", { name: "Delete permanently" }));
  // The page and the dialog each have a button with this name, so the search is limited to the
  // dialog.
  const submit = within(screen.getByRole("dialog")).getByRole("button", { name: "Delete permanently" });
  await user.click(submit);
  expect(deleteAccount).not.toHaveBeenCalled();
  await type("Type “CONFIRM”", "CONFIRM");
  await user.click(submit);
  await waitFor(() => expect(shell.updateAuth).toHaveBeenCalledWith({ authenticated: false }));
});

test("a new send key reaches this workspace's composers and keeps what another device saved", async () => {
  const { stored } = await openSettings("preferences");
  const chord = await screen.findByRole("radio", { name: /\+ Enter/ });
  // The page was loaded at version 1. Saving with that version would now throw, so the test passes
  // only if the record is read again before the write.
  stored.preferences = { ...stored.preferences, aboutMe: "From the laptop", version: 2 };
  await user.click(chord);
  await screen.findByText("design sends with COMMAND_ENTER.");
  // The fake keeps one record for all workspaces. The other line stays at ENTER because it read
  // the record when it was mounted and ignores changes published for a different workspace.
  expect(pageText()).toContain("other sends with ENTER.");
  expect(stored.preferences.aboutMe).toBe("From the laptop");
});

test("a time zone is found by its city", async () => {
  const { stored } = await openSettings("preferences");
  await user.click(await screen.findByRole("combobox", { name: "Time zone" }));
  // The typed text has a space where the zone's id has an underscore, so the search can't be a
  // plain match on the id.
  await user.type(await screen.findByRole("combobox", { name: "Search" }), "new york{Enter}");
  await waitFor(() => expect(stored.preferences.timeZone).toBe("America/New_York"));
});

test("an appearance shows at once, and goes back when it cannot be saved", async () => {
  const { shell, updateProfile } = await openSettings("preferences");
  updateProfile.mockImplementation(() => {
    throw new Error("DESKTOP_PROFILE_NAME_INVALID");
  });
  await user.click(await screen.findByRole("radio", { name: "Dark" }));
  await screen.findByText(/needs a name/);
  // Dark is applied before the save has an answer. When the save fails, the stored "light" is
  // applied again.
  expect(shell.updateAppearance.mock.calls).toEqual([["dark"], ["light"]]);
});

test("a category switches two channels, and system notifications need the system's permission", async () => {
  const { stored, updatePreference } = await openSettings("notifications");
  await user.click(await screen.findByRole("switch", { name: "Mentions" }));
  await screen.findByText("Saved");
  // One switch writes both channels. DESKTOP is turned off too, although only IN_APP was on at the
  // start.
  expect(updatePreference.mock.calls).toEqual([
    ["design", "MENTION", "IN_APP", false],
    ["design", "MENTION", "DESKTOP", false],
  ]);

  const system = screen.getByRole("switch", { name: "Show system notifications" });
  await user.click(system);
  // While the system denies permission, the click explains why and leaves the preference off.
  await screen.findByText(/Windows blocks/);
  expect(stored.preferences.nativeNotifications).toBe(false);
  // The permission is looked up again, so the same switch works once the system allows it, without
  // reopening the tab.
  stored.permission = "granted";
  await user.click(system);
  await waitFor(() => expect(stored.preferences.nativeNotifications).toBe(true));
});

test("a renewed token is shown once its owner knows that the old one ends", async () => {
  await openSettings("tokens");
  await user.click(await screen.findByRole("button", { name: "Renew" }));
  const question = await screen.findByRole("alertdialog", { name: "Renew “Nightly”?" });
  // The question has its own "Renew" button, and only that one starts the renewal.
  await user.click(within(question).getByRole("button", { name: "Renew" }));
  await screen.findByText("the-next-token-1");
});

test("a new token is shown until the tab is left", async () => {
  const { goTo } = await openSettings("tokens");
  await user.click(await screen.findByRole("button", { name: "New token" }));
  await type("Name", "Build");
  await press("Create");
  await screen.findByText("the-secret-token");
  // Leaving the tab must drop the secret. The token list doesn't contain it, so coming back can't
  // bring it up again.
  await goTo("labs");
  await goTo("tokens");
  // Waiting for the heading makes the next check meaningful: a page that isn't drawn yet wouldn't
  // contain the secret either.
  await screen.findByRole("heading", { name: "API tokens" });
  expect(pageText()).not.toContain("the-secret-token");
});

test("time zones that share a name are distinguished, and an unknown stored one stays", () => {
  const options = timeZoneOptions(
    "Mars/Olympus",
    "Asia/Tokyo",
    createTranslator("en-US"),
    ["Europe/Paris", "Europe/Berlin"],
    "en-US",
  );
  // Paris and Berlin share one name, so each label gets its zone id, and the labels are sorted
  // although Paris was passed first. The stored zone that has no known name is listed last under
  // its id.
  expect(options.map(({ label }) => label)).toEqual([
    "This computer (Japan Standard Time)",
    "Central European Time (Europe/Berlin)",
    "Central European Time (Europe/Paris)",
    "Mars/Olympus",
  ]);
});

test("a picture is read up to 2 MiB, and only in the supported formats", async () => {
  // The contents are no real picture, only a number of equal bytes, so decoding is replaced by
  // `draw` below.
  const file = (bytes: number, mediaType = "image/png") =>
    new File([new Uint8Array(bytes).fill(200)], "me.png", { type: mediaType });
  const draw = vi.fn<() => Promise<unknown>>(async () => ({ close: () => undefined }));
  vi.stubGlobal("createImageBitmap", draw);
  const picked = await avatarFromFile(file(2_097_152));
  // The limit itself, 2 × 1024 × 1024 = 2,097,152 bytes, is still accepted. Byte 200 is the
  // character È in the string that atob returns. Comparing first and expecting true keeps a
  // failure from printing two strings of two million characters.
  expect(atob(picked?.upload.content ?? "") === "È".repeat(2_097_152)).toBe(true);
  // An empty file counts as no picture and isn't an error.
  expect(await avatarFromFile(file(0))).toBeUndefined();
  // Applies to the next decoding only. A file that claims to be a PNG but can't be decoded gives
  // the same error as an unsupported format.
  draw.mockRejectedValueOnce(new DOMException("The source image could not be decoded."));
  await expect(avatarFromFile(file(1))).rejects.toThrow("DESKTOP_PROFILE_AVATAR_TYPE_INVALID");
  await expect(avatarFromFile(file(2_097_153))).rejects.toThrow("DESKTOP_PROFILE_AVATAR_SIZE_INVALID");
  await expect(avatarFromFile(file(1, "image/gif"))).rejects.toThrow("DESKTOP_PROFILE_AVATAR_TYPE_INVALID");
});
