/*
 * Turns failures of a window's page into log entries, a breadcrumb on disk and an offer to reload.
 * Listeners on the page and the window feed one prompt, which gets callbacks for saving, asking
 * and reloading. They share two variables: the timer of a hang that is being waited out, and
 * whether a page has to be loaded again first. A failed frame inside the page takes another path
 * and is only pushed to the page.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Translate } from "@corvane/localization";
import type { DesktopShell, LoadFailure, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { redactBreadcrumb } from "../../main/shell/rendererHealth.ts";
import { DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL } from "../../shared/ipc/channels.ts";
import {
  recordDesktopError,
  recordDesktopProcessGone,
  recordDesktopRendererConsole,
} from "../diagnostics/log.ts";
import { writeDesktopDevelopmentLog } from "./developmentLog.ts";
import { RendererRecoveryPrompt, type RecoveryKind } from "./recoveryPrompt.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";

/** How long a page may hang before the user is asked. */
const UNRESPONSIVE_DELAY = 1500;
const ABORTED = -3;
const MAXIMUM_CONSOLE_LENGTH = 2000;
const MAXIMUM_DETAIL_LENGTH = 512;

/** Other exits were requested by the system or the user. */
const FAILED_EXITS = new Set(["crashed", "oom", "abnormal-exit", "launch-failed", "integrity-failure"]);

/**
 * Reasons outside the set, such as "clean-exit" or "killed", give false and lead to no prompt.
 */
export const rendererExitRequiresRecovery = (reason: string): boolean => FAILED_EXITS.has(reason);

/** Leaves a note of the failure for whoever looks into it later. */
export async function persistBreadcrumb(
  file: string,
  kind: RecoveryKind,
  detail: string,
  route: string,
): Promise<void> {
  const note = {
    kind,
    detail: redactBreadcrumb(detail.slice(0, MAXIMUM_DETAIL_LENGTH)),
    route: redactBreadcrumb(route),
    at: Date.now(),
  };
  try {
    // The folder may not exist before the first failure; with recursive, an existing one is no
    // error.
    await mkdir(path.dirname(file), { recursive: true });
    // Each note replaces the one before. The mode applies only when the file is created.
    await writeFile(file, JSON.stringify(note), { mode: 0o600 });
  } catch {
    // A full disk must not keep the user from reloading.
  }
}

/** Notices when the window's page fails or hangs, and offers to reload it. */
export function installRendererRecovery(
  { application, dialogs }: Pick<DesktopShell, "application" | "dialogs">,
  window: ShellWindow,
  t: Translate,
  route: () => string,
): void {
  const { page } = window;
  const breadcrumb = path.join(application.paths.userData, "recovery", "renderer.json");
  // Undefined means that no hang is being waited out, which the ??= below relies on.
  let hang: NodeJS.Timeout | undefined;
  /** Whether there is no page until one is loaded again, which the user can do without being asked. */
  let missing = false;

  const prompt = new RendererRecoveryPrompt({
    isDestroyed: () => window.destroyed || page.destroyed,
    persist: (kind, detail) => persistBreadcrumb(breadcrumb, kind, detail, route()),
    show: (kind, signal) =>
      dialogs.message({
        parent: window,
        kind: "warning",
        title: t("desktop.native.recovery.title"),
        message: t(
          kind === "unresponsive"
            ? "desktop.native.recovery.unresponsive"
            : "desktop.native.recovery.crashed",
        ),
        detail: t("desktop.native.recovery.detail"),
        buttons: [t("desktop.native.recovery.reload"), t("desktop.native.recovery.later")],
        defaultButton: 0,
        cancelButton: 1,
        signal,
      }),
    reload: () => page.reload(),
  });

  const record = (code: string, failure: unknown) => recordDesktopError(code, failure, { route: route() });

  // Event listeners can't await the prompt, so its rejection is caught and logged here instead of
  // going unhandled.
  function recover(kind: RecoveryKind, detail: string): void {
    prompt
      .recover(kind, detail)
      .catch((failure: unknown) => record("DESKTOP_RENDERER_RECOVERY_FAILED", failure));
  }

  // Clearing the variable matters as much as clearing the timer: a stale handle would keep ??=
  // from starting another wait.
  function stopWaiting(): void {
    clearTimeout(hang);
    hang = undefined;
  }

  function loadFailed({ code, description, mainFrame, url, outermostFrameUrl }: LoadFailure): void {
    if (!application.packaged) writeDesktopDevelopmentLog(3, `load ${code} ${description}`);
    // An aborted load leaves missing as it was and asks nothing; outside a packaged application it
    // still reaches the development log.
    if (code === ABORTED) return;
    if (!mainFrame) {
      // A viewer inside a preview fails for the whole preview.
      sendToLiveWindow(window, DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL, { url: outermostFrameUrl || url });
      return;
    }
    missing = true;
    record("DESKTOP_RENDERER_LOAD_FAILED", new Error(`${code}:${description}`));
    recover("preload", `load:${code}:${description}`);
  }

  page.on("console", (level, message) => {
    // "bearer abc123 sent" becomes "Bearer [REDACTED] sent", in any letter case. The cut comes
    // last because the replacement can be longer than what it replaces. Both logs get this text,
    // not the message.
    const text = message.replace(/\bbearer\s+\S+/gi, "Bearer [REDACTED]").slice(0, MAXIMUM_CONSOLE_LENGTH);
    recordDesktopRendererConsole(level, text);
    if (!application.packaged) writeDesktopDevelopmentLog(level, text);
  });
  page.on("load-failed", loadFailed);
  page.on("process-gone", (details) => {
    // Comes before the check of the reason, since a process that is gone for any reason can't
    // become responsive again.
    stopWaiting();
    if (!rendererExitRequiresRecovery(details.reason)) return;
    missing = true;
    recordDesktopProcessGone("DESKTOP_RENDERER_PROCESS_GONE", details, route());
    recover("crashed", details.reason);
  });
  page.on("loaded", () => {
    // Only a page that was missing makes the prompt pointless by loading. After a failed bridge,
    // the question outlasts the load.
    if (missing) prompt.cancel();
    missing = false;
  });
  page.on("bridge-failed", (script, failure) => {
    // The page can load even without its bridge. If missing were still true from an earlier
    // failure, that load would withdraw the question asked below.
    missing = false;
    record("DESKTOP_PRELOAD_FAILED", failure);
    recover("preload", `${script}:${failure.message}`);
  });
  window.on("unresponsive", () => {
    // Further "unresponsive" events during the wait keep the first timer, so they can't postpone
    // the question.
    hang ??= setTimeout(() => {
      hang = undefined;
      record("DESKTOP_RENDERER_UNRESPONSIVE", new Error("renderer-timeout"));
      recover("unresponsive", "renderer-timeout");
    }, UNRESPONSIVE_DELAY);
  });
  window.on("responsive", () => {
    stopWaiting();
    prompt.responsive();
    // With force, a missing breadcrumb is no error; other failures to remove it are ignored.
    void rm(breadcrumb, { force: true }).catch(() => undefined);
  });
  window.on("closed", () => {
    stopWaiting();
    prompt.cancel();
  });
}
