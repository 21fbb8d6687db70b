/*
 * Passes a run of update states to one notifier and compares the notification texts that come out.
 * The order of the calls matters, because the notifier remembers the last state it announced.
 */
import { expect, test } from "vitest";
import type { DesktopUpdateState } from "../../shared/updates/types.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { fakeNotifications, fakeShell } from "../testing/fakeShell.ts";
import { createUpdateNotices } from "./notices.ts";

test("the system tells once of what needs the user", () => {
  const { shown, notifications } = fakeNotifications();
  const shell = { ...fakeShell(), notifications };
  const notify = createUpdateNotices({ shell, identity: {} } as unknown as DesktopHost);
  const push = (state: DesktopUpdateState, automaticDownloads = true) =>
    notify({
      currentVersion: "1.0.0",
      preferences: { channel: "stable", automaticChecks: true, automaticDownloads },
      state,
    });
  const available = { kind: "available", version: "2.0.0" } as const;
  push(available);
  // With automatic downloads on, neither an available version nor a failed background download
  // needs the user, so nothing has been shown up to here.
  push({ kind: "failed", reason: "UPDATE_DOWNLOAD_FAILED", rollbackAllowed: false });
  expect(shown).toEqual([]);
  push(available, false);
  // The same state twice in a row gives one text, hence three texts for four calls.
  push(available, false);
  push({ kind: "ready", version: "2.0.0" });
  push({ kind: "failed", reason: "UPDATE_RECOVERY_FAILED", rollbackAllowed: false });
  expect(shown).toEqual([
    "Version 2.0.0 is available.",
    "Version 2.0.0 is ready to install.",
    "The update could not be installed. You can keep using this version.",
  ]);
});
