/*
 * Drives the personalization overlay from the outside: a test host answers the bridge channels,
 * the tests type and press by visible label, and the checks look at the page text, the two update
 * mocks and `onFinished`. The host's handlers read `state` and `savedName` when they are called,
 * not when they are made. A test can therefore change what is saved between the overlay's first
 * load and its save, which is how edits made elsewhere are played.
 */
import { hasUnsaved } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { act } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import type { PersonalPreferences } from "../../shared/productSettings/personalPreferences.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { field, pageText, press, show, type } from "../testing/page.tsx";
import { DesktopPersonalizationOverlay } from "./DesktopPersonalizationOverlay.tsx";

type State = PersonalPreferences["personalizationOnboardingState"];

const onFinished = vi.fn<() => void>();
const updateProfile = vi.fn<(update: unknown) => void>();
const updatePreferences = vi.fn<(update: unknown) => void>();
let host: ReturnType<typeof createTestHost>;
let state: State;
let savedName: string;

beforeEach(() => {
  // Several tests count calls or expect none, so calls from the test before must be gone.
  vi.clearAllMocks();
  savedName = "Ann";
  host = createTestHost({
    "identity:load-account-settings": () => ({
      tokens: [],
      profile: {
        displayName: savedName,
        gender: "FEMALE",
        locale: "ja-JP",
        appearance: "dark",
        memberVersion: 3,
      },
    }),
    "identity:status": () => testSignedInState(["design"]),
    "identity:update-profile": updateProfile,
    "productSettings:get-personal-preferences": () => ({
      aboutMe: "",
      sendBehavior: "COMMAND_ENTER",
      timeZone: "Asia/Tokyo",
      nativeNotifications: false,
      digitalPartnerAvatar: "aurora",
      digitalPartnerIdentity: "Aurora",
      digitalPartnerMission: "",
      digitalPartnerPersonality: "gentle",
      personalizationOnboardingState: state,
    }),
    "productSettings:update-personal-preferences": updatePreferences,
  });
});

/**
 * `state` is set before the overlay is shown, because the preferences handler reads it as soon as
 * the overlay loads. Calling this again within a test starts another overlay against the same host
 * and the same mocks.
 */
const open = (saved: State, run: { replay?: boolean; newWorkspace?: boolean } = {}) => {
  state = saved;
  return show(
    <DesktopPersonalizationOverlay
      controller={host.desktop.identity}
      productSettingsController={host.desktop.productSettings}
      workspaceId="design"
      onFinished={onFinished}
      onState={() => undefined}
      {...run}
    />,
  );
};
/**
 * The label goes into the selector without quotes, so it has to be one plain word such as
 * Starlight; a space would make the selector invalid. An element that isn't found is passed over
 * silently and shows only in a later expectation.
 */
const choose = (label: string) =>
  act(async () => document.querySelector<HTMLElement>(`[aria-label=${label}]`)?.click());

test("the user and the partner introduce themselves; all that isn't asked for stays as it was", async () => {
  await open("PENDING");
  // A name of blanks alone counts as empty, so Next stays on this step and asks for a name.
  await type("Your name", " ");
  await press("Next");
  expect(pageText()).toContain("Enter your name");
  await type("Your name", "Ann Lee");
  await press("Next");
  await choose("Starlight");
  await press("Finish");
  // Only the name was typed. Gender, locale, appearance and member version must come back just as
  // they were loaded, since the update carries them all.
  expect(updateProfile).toHaveBeenCalledWith({
    workspaceId: "design",
    memberVersion: 3,
    displayName: "Ann Lee",
    gender: "FEMALE",
    locale: "ja-JP",
    appearance: "dark",
  });
  // Choosing the avatar also renames the partner, from Aurora to Starlight, as its name was not
  // edited here. Mission, personality and the settings that the page doesn't ask about are sent
  // back unchanged.
  expect(updatePreferences).toHaveBeenCalledWith({
    workspaceId: "design",
    aboutMe: "",
    sendBehavior: "COMMAND_ENTER",
    timeZone: "Asia/Tokyo",
    nativeNotifications: false,
    digitalPartnerAvatar: "starlight",
    digitalPartnerIdentity: "Starlight",
    digitalPartnerMission: "",
    digitalPartnerPersonality: "gentle",
    personalizationOnboardingState: "COMPLETED",
  });
  expect(pageText()).toContain("All set, Ann Lee");
  // Saving leads to a closing page first; the overlay is finished only by the button on it.
  expect(onFinished).not.toHaveBeenCalled();
  await press("Start working");
  expect(onFinished).toHaveBeenCalledOnce();
});

test("a name that was changed elsewhere stays, unless the user has changed and seen it, too", async () => {
  await open("PENDING");
  await press("Next");
  await type("Its name", "Vivi");
  // Changed after the overlay has loaded Ann and before it saves. The user left the name alone, so
  // the save has to send Anna and not the Ann that the form still holds.
  savedName = "Anna";
  await press("Finish");
  expect(updateProfile).toHaveBeenCalledWith(expect.objectContaining({ displayName: "Anna" }));
});

test("a name that both have changed is shown before it is replaced", async () => {
  await open("PENDING");
  await type("Your name", "Anne");
  await press("Next");
  // Three values now differ: Ann was loaded, Anne was typed and Anna is saved. The first Finish
  // must write nothing and show Anna; the second may then replace it with Anne, as the user has
  // seen what would be lost.
  savedName = "Anna";
  await press("Finish");
  expect(updateProfile).not.toHaveBeenCalled();
  expect(pageText()).toContain("Name is now: Anna");
  await press("Finish");
  expect(updateProfile).toHaveBeenCalledWith(expect.objectContaining({ displayName: "Anne" }));
});

// A row without `skip` expects the overlay to finish without asking. A new workspace asks even
// after COMPLETED but leaves that state alone, and a replay that is left writes nothing even while
// the state is PENDING.
test.each([
  { saved: "COMPLETED", run: {}, skip: undefined, written: undefined },
  { saved: "PENDING", run: {}, skip: "Skip for now", written: "SKIPPED" },
  { saved: "COMPLETED", run: { newWorkspace: true }, skip: "Skip for now", written: undefined },
  { saved: "PENDING", run: { replay: true }, skip: "Back to work", written: undefined },
] as const)("$saved with $run, left by $skip, saves $written", async ({ saved, run, skip, written }) => {
  await open(saved, run);
  expect(pageText().includes("get to know you")).toBe(skip !== undefined);
  if (skip) await press(skip);
  expect(onFinished).toHaveBeenCalled();
  // The whole list of updates is compared, so a row without `written` fails on any write at all,
  // not just on one with the wrong state.
  const states = updatePreferences.mock.calls.map(([update]) => update);
  expect(states).toEqual(
    written ? [expect.objectContaining({ personalizationOnboardingState: written })] : [],
  );
});

test("a longer text is asked about before it is skipped, or gone with the window", async () => {
  await open("PENDING");
  expect(hasUnsaved()).toBe(false);
  await type("About you", "I run sales for the north.");
  // Typed text has to be reported as unsaved before anything is pressed, since the window may be
  // closed at any moment.
  expect(hasUnsaved()).toBe(true);
  await press("Skip for now");
  // The first press only brings up the question; the overlay ends once Discard has confirmed it.
  expect(onFinished).not.toHaveBeenCalled();
  await press("Discard");
  expect(onFinished).toHaveBeenCalledOnce();
});

test("whoever skipped it before may go through it again and has still skipped it", async () => {
  // The saved name fills the form, so Next passes without typing. Finishing a replay then saves
  // the answers but keeps SKIPPED rather than turning it into COMPLETED.
  await open("SKIPPED", { replay: true });
  await press("Next");
  await press("Finish");
  expect(updatePreferences).toHaveBeenCalledWith(
    expect.objectContaining({ personalizationOnboardingState: "SKIPPED" }),
  );
});

test("without a network work goes on, and whoever is here for this can try again", async () => {
  // The working handler is kept so that it can be put back before Try again.
  const read = host.handlers["identity:load-account-settings"];
  host.handlers["identity:load-account-settings"] = () => {
    throw new Error("CONTROL_PLANE_UNREACHABLE");
  };
  // Nobody asked for this run, so a failed connection ends it at once and the question is left for
  // another start.
  await open("PENDING");
  expect(onFinished).toHaveBeenCalledOnce();
  // For a new workspace the same failure must show the error page instead of finishing.
  await open("PENDING", { newWorkspace: true });
  expect(pageText()).toContain("There is no connection");
  if (read) host.handlers["identity:load-account-settings"] = read;
  await press("Try again");
  expect(field("Your name").value).toBe("Ann");

  // Now only the saving of the skip fails. The count of two is one finish from the first overlay
  // and one from this skip, which must not wait for the save or depend on it.
  host.handlers["productSettings:update-personal-preferences"] = () => {
    throw new Error("CONTROL_PLANE_UNREACHABLE");
  };
  await press("Skip for now");
  expect(onFinished).toHaveBeenCalledTimes(2);
});
