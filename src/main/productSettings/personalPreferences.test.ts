/*
 * Runs the personal preferences through the whole settings service against a test control plane.
 * The cases cover what a save trims and how versions count up, which workspace is served, which
 * input is stopped on the desktop, and how strictly an answer is read. Each case sets up its own
 * desktops, so versions start afresh.
 */
import { expect, test } from "vitest";
import type { SignedInState } from "../../shared/identity/authState.ts";
import type { PersonalPreferencesInput } from "../../shared/productSettings/personalPreferences.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "./service.ts";

async function setUp() {
  const desktops = await testDesktops();
  const desktop = await desktops.signedIn("lin@example.com");
  const make = async (slug: string) => {
    const state = await desktop.createWorkspace({ name: slug, slug, workItemPrefix: "WI" });
    return (state as SignedInState).currentWorkspaceId ?? "";
  };
  // The order matters: the workspace created last is the current one, so `here` is served and
  // `left` is refused.
  const left = await make("left");
  const workspaceId = await make("here");
  const settings = createDesktopProductSettingsService(desktops.client, desktop);
  const path = `/v1/workspaces/${workspaceId}/product-settings/personal-preferences`;
  return { ...desktops, left, workspaceId, settings, path };
}

/**
 * The blanks show what a save trims. The long text loses the space at its end but keeps the one in
 * front and its inner line break, the identity loses both, and a mission of blanks becomes empty.
 */
const input: PersonalPreferencesInput = {
  aboutMe: " Design\r\n\tand code ",
  sendBehavior: "COMMAND_ENTER",
  timeZone: "Asia/Shanghai",
  nativeNotifications: false,
  digitalPartnerAvatar: "sprout",
  digitalPartnerIdentity: " 小芽 ",
  digitalPartnerMission: "  ",
  digitalPartnerPersonality: "calm",
};

test("a member's settings are saved on the version that the form has shown, or on the newest", async () => {
  const { settings, workspaceId } = await setUp();
  const saved = {
    aboutMe: " Design\r\n\tand code",
    digitalPartnerIdentity: "小芽",
    digitalPartnerMission: "",
    version: 1,
  };
  expect(await settings.updatePersonalPreferences(workspaceId, input)).toMatchObject(saved);
  expect(await settings.getPersonalPreferences(workspaceId)).toMatchObject(saved);
  // Version 1 is stored by now. An expected 0 is a real value and is sent as it is, not replaced
  // by the newest version, and so it conflicts.
  const outdated = settings.updatePersonalPreferences(workspaceId, { ...input, expectedVersion: 0 });
  await expect(outdated).rejects.toThrow("VERSION_CONFLICT");
  // Without an expected version the update reads the stored 1 first and builds on it, which gives
  // 2.
  expect(await settings.updatePersonalPreferences(workspaceId, input)).toMatchObject({ version: 2 });
});

test("only the workspace where the desktop works now is served", async () => {
  const { settings, left } = await setUp();
  await expect(settings.getPersonalPreferences(left)).rejects.toThrow(
    "DESKTOP_REPOSITORY_WORKSPACE_SCOPE_DENIED",
  );
  // This is the slug and not the id, so it fails as malformed before the question of access comes
  // up.
  await expect(settings.getPersonalPreferences("here")).rejects.toThrow(
    "DESKTOP_REPOSITORY_WORKSPACE_INVALID",
  );
});

// Each row breaks one rule. The first is 2001 characters long, as the space in front counts
// towards the limit of 2000. "PENDING" can be read but not written, and a line break is allowed in
// the long texts but not in the identity.
test.each([
  { aboutMe: ` ${"x".repeat(2000)}` },
  { digitalPartnerMission: "a\fb" },
  { digitalPartnerIdentity: "a\nb" },
  { timeZone: "Mars/Base" },
  { personalizationOnboardingState: "PENDING" },
  { personalAssistantId: "1" },
  { assistantLearningDirectories: [{ libraryId: "1" }] },
  { expectedVersion: -1 },
  { extra: 1 },
])("the input %j is rejected before any request is sent", async (wrong) => {
  const { settings, workspaceId, network, path } = await setUp();
  const update = settings.updatePersonalPreferences(workspaceId, {
    ...input,
    ...wrong,
  } as PersonalPreferencesInput);
  await expect(update).rejects.toThrow("DESKTOP_PERSONAL_PREFERENCES_INVALID");
  // An update reads the current version from this same path before it writes, so a count of zero
  // rules out that read as well.
  expect(network.count(path)).toBe(0);
});

test("a response may omit newer fields, but must contain nothing unknown", async () => {
  const { settings, workspaceId, network, path } = await setUp();
  const answered = { ...input, personalizationOnboardingState: "PENDING", version: 3 };
  // This answer lacks the assistant fields, which are then filled with null, false and an empty
  // list.
  network.next(path, () => Response.json(answered));
  expect(await settings.getPersonalPreferences(workspaceId)).toEqual({
    ...answered,
    personalAssistant: null,
    personalAssistantEnabled: false,
    assistantLearningDirectories: [],
  });
  network.next(path, () => Response.json({ ...answered, extra: 1 }));
  await expect(settings.getPersonalPreferences(workspaceId)).rejects.toThrow(
    "DESKTOP_PERSONAL_PREFERENCES_RESPONSE_INVALID",
  );
});
