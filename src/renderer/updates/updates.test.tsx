/*
 * Runs the settings page, the window's entry and the notices against a fake bridge and checks what
 * a user sees and which bridge calls follow. Each test gives an initial state and the bridge
 * methods it cares about to open, then clicks, pushes further states or asks for a check from
 * outside. The consent tests also make sure that nothing is installed or signed out before the
 * question is answered.
 */
import { act } from "react";
import { expect, test, vi } from "vitest";
import type { DesktopUpdateSnapshot, DesktopUpdateState } from "../../shared/updates/types.ts";
import { mayLeaveWorkspace } from "../app/leaveGuards.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { fakeShell } from "../testing/route.tsx";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { requestUpdateCheck } from "./checkRequests.ts";
import { UpdateEntry } from "./UpdateEntry.tsx";
import { UpdateNotices } from "./UpdateNotices.tsx";
import { UpdatesSection } from "./UpdatesSection.tsx";

/**
 * The same words serve all four locales, so the release notes don't depend on the language of the
 * test.
 */
const text = { title: "Charts", summary: "Save charts", details: "Charts can be **saved**." };

/**
 * Both automatic preferences start switched on; the preferences test relies on that when it turns
 * one off.
 */
const snapshot = (state: DesktopUpdateState): DesktopUpdateSnapshot => ({
  currentVersion: "1.0.0",
  preferences: { channel: "stable", automaticChecks: true, automaticDownloads: true },
  latestReleaseNotes: {
    version: "2.0.0",
    locales: { "zh-CN": text, "en-US": text, "ja-JP": text, "ko-KR": text },
  },
  state,
});

const available: DesktopUpdateState = { kind: "available", version: "2.0.0" };
const failed = (reason: string): DesktopUpdateState => ({ kind: "failed", reason, rollbackAllowed: false });
const shown = (words: string | RegExp) => screen.findByText(words);

/**
 * Mounts all three parts in one window, so that an answer or a push can be checked in each of
 * them. The returned push delivers a whole snapshot, as the updater's change event does.
 */
async function open(
  initial: DesktopUpdateState,
  updates: NonNullable<Parameters<typeof fakeBridge>[0]>["updates"],
) {
  // The test's own methods are spread last and so win over the default state.
  const { bridge, emit } = fakeBridge({ updates: { state: () => snapshot(initial), ...updates } });
  const { at, navigation } = fakeShell();
  const page = (
    <>
      <UpdatesSection />
      <UpdateEntry />
      <UpdateNotices />
    </>
  );
  await show(at("/settings?tab=updates", page), { bridge, toasts: true, isOutsideTabs: true });
  return { navigation, push: (state: DesktopUpdateState) => emit(bridge.updates.onChanged, snapshot(state)) };
}

test("the page and the window's entry offer an update, and a toast follows it", async () => {
  // Resolves straight to ready, so one click on Download leads to the install button with no
  // progress in between.
  const download = vi.fn(async () => ({ kind: "ready", version: "2.0.0" }) as const);
  const { push, navigation } = await open(available, { download });
  await shown("New in 2.0.0");
  await user.click(await screen.findByRole("button", { name: "Update available" }));
  await user.click(screen.getByRole("button", { name: "See what is new" }));
  expect(navigation.navigate).toHaveBeenCalledWith("/settings?tab=updates");

  // 41.6 must be rounded to 42 both in the sentence and in the value that the progress bar
  // reports.
  await push({ kind: "downloading", version: "2.0.0", progress: 41.6 });
  await shown("Downloading version 2.0.0: 42%");
  expect(screen.getByRole("progressbar").getAttribute("aria-valuenow")).toBe("42");
  // Brings the offer back, because the Download button belongs to that state.
  await push(available);
  await user.click(screen.getByRole("button", { name: "Download" }));
  await screen.findByRole("button", { name: "Install and restart" });
  expect(download).toHaveBeenCalledOnce();
  // This code is in neither map of texts.ts, so its sentence has to come from the shared lookup
  // that is tried first.
  await push(failed("UPDATE_INSTALLER_LAUNCH_FAILED"));
  const reason = "The system could not start the installer.";
  // The reason must stand in two places at once. A single-match query would throw on that, hence
  // the count.
  await waitFor(() => expect(screen.getAllByText(reason)).toHaveLength(2));
  expect(screen.queryByRole("button", { name: "Ready to install" })).toBeNull();
});

test("work that an installation would end is named first, from both entries", async () => {
  const install = vi.fn(async () => ({ kind: "restarting", version: "2.0.0" }) as const);
  // The recording is false and gets no line; the others must appear in the order answers, runs,
  // meeting.
  const work = { answers: ["Weekly report"], runs: 2, meeting: true, recording: false };
  const interruptedWork = vi.fn(async () => work);
  await open({ kind: "ready", version: "2.0.0" }, { install, interruptedWork });
  await user.click(await screen.findByRole("button", { name: "Install and restart" }));
  // The items are joined by line breaks in a single description, so one pattern spans them and
  // also checks their order.
  await shown(/An answer in “Weekly report”\s+2 runs on this computer\s+The recording of a meeting/);
  await user.click(screen.getByRole("button", { name: "Install later" }));

  await user.click(await screen.findByRole("button", { name: "Ready to install" }));
  // The page has a button of the same name, which comes first in the document; the last match is
  // the one opened from the entry.
  await user.click(screen.getAllByRole("button", { name: "Install and restart" }).at(-1)!);
  await user.click(await screen.findByRole("button", { name: "Install later" }));
  expect(install).not.toHaveBeenCalled();

  // With nothing left to interrupt, the same click must install without a question.
  interruptedWork.mockResolvedValue({ answers: [], runs: 0, meeting: false, recording: false });
  await user.click((await screen.findAllByRole("button", { name: "Install and restart" }))[0]!);
  await waitFor(() => expect(install).toHaveBeenCalledOnce());
});

test("work that a sign-out would end is named first; another workspace ends none", async () => {
  const interruptedWork = vi.fn(async () => ({
    answers: ["Weekly report"],
    runs: 0,
    meeting: false,
    recording: false,
  }));
  await open({ kind: "idle" }, { interruptedWork });
  // Without the argument no work is looked up and leaving is allowed at once.
  expect(await mayLeaveWorkspace()).toBe(true);
  expect(interruptedWork).not.toHaveBeenCalled();

  // Kept as a pending promise: it settles only after a button in the dialog is clicked, so
  // awaiting it here would hang the test.
  const stays = mayLeaveWorkspace(true);
  await shown("An answer in “Weekly report”");
  await user.click(screen.getByRole("button", { name: "Stay signed in" }));
  expect(await stays).toBe(false);

  const leaves = mayLeaveWorkspace(true);
  await user.click(await screen.findByRole("button", { name: "Sign out anyway" }));
  expect(await leaves).toBe(true);
});

test("a download that has failed goes on", async () => {
  const download = vi.fn(async () => ({ kind: "ready", version: "2.0.0" }) as const);
  // The code starts with UPDATE_DOWNLOAD_, so hasFailedDownload is true and the page offers a
  // retry, which must call download.
  await open(failed("UPDATE_DOWNLOAD_FAILED"), { download });
  await user.click(await screen.findByRole("button", { name: "Try again" }));
  await screen.findByRole("button", { name: "Install and restart" });
  expect(download).toHaveBeenCalledOnce();
});

test("a failed check says why, on the page and from the menu", async () => {
  // Has no default answer: each check uses up one queued result, so a queued answer must come
  // before each request.
  const check = vi.fn<() => Promise<DesktopUpdateState>>();
  await open({ kind: "idle" }, { check });
  // Wrapped as a remote call reports it, to prove that the code is found inside the longer
  // message. The next rejection carries the bare code.
  check.mockRejectedValueOnce(
    new Error("Error invoking remote method 'updates:check': Error: UPDATE_MANIFEST_FETCH_FAILED"),
  );
  await user.click(await screen.findByRole("button", { name: "Check for updates" }));
  await shown(/^The update server could not be reached/);
  check.mockRejectedValueOnce(new Error("UPDATE_BUSY"));
  // The request comes from outside React, so act is needed to let the resulting updates settle
  // before the toast is looked for.
  await act(async () => requestUpdateCheck());
  await shown("Another update step is still running.");
  check.mockResolvedValueOnce({ kind: "up-to-date", checkedAt: "2026-01-01T00:00:00Z" });
  await act(async () => requestUpdateCheck());
  await shown("Corvane is up to date.");
});

test("preferences that can't be saved stay as they were", async () => {
  const configure = vi.fn(async () => {
    throw new Error("UPDATE_BUSY");
  });
  await open({ kind: "idle" }, { configure });
  const automatic = await screen.findByRole("switch", { name: "Download updates automatically" });
  await user.click(automatic);
  await shown("Another update step is still running.");
  // The flag that wasn't touched is sent along with the changed one, since the call carries the
  // full set.
  expect(configure).toHaveBeenCalledWith({
    channel: "stable",
    automaticChecks: true,
    automaticDownloads: false,
  });
  // The refused change must not stick: the switch still shows the stored value.
  expect(automatic.getAttribute("aria-checked")).toBe("true");
});
