/*
 * Declares the updater's requests. Reading and configuring answer with the whole snapshot, while
 * the steps from check to install or rollback answer with the state alone.
 */
import { argument, flag, request, requestGroup, spread, text } from "../ipc/contract.ts";
import { readReleaseChannel } from "./payloadFields.ts";
import type { DesktopUpdateSnapshot, DesktopUpdateState, InterruptedWork } from "./types.ts";

/**
 * These are the three fields of `UpdatePreferences`, passed to `configure` as one argument.
 * `check` describes its channel as text and does not use this reader.
 */
const preferences = spread(
  argument("channel", readReleaseChannel),
  flag("automaticChecks"),
  flag("automaticDownloads"),
);

export const updatesRequests = requestGroup("updates", {
  state: request().returns<DesktopUpdateSnapshot>(),
  configure: request(preferences).returns<DesktopUpdateSnapshot>(),
  check: request(text("channel")).returns<DesktopUpdateState>(),
  download: request().returns<DesktopUpdateState>(),
  interruptedWork: request().returns<InterruptedWork>(),
  install: request().returns<DesktopUpdateState>(),
  rollback: request().returns<DesktopUpdateState>(),
});
