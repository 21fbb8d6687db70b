/*
 * Carries signals between page and host: home diagnostics, file dialog timings and the time zone
 * go out, preview failures and copies of network requests come in. startRelays sets up all but the
 * time zone, whose relay is started separately because its caller needs the function it returns.
 * Incoming payloads must be records with a string url, or they are dropped.
 */
import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { systemTimeZone } from "@corvane/localization/timeZone.ts";
import {
  beginFileSelectionPhase,
  DESKTOP_FILE_SELECTION_DIAGNOSTIC_CHANNEL,
  type FileSelectionDiagnostic,
} from "../shared/files/fileSelection.ts";
import {
  DESKTOP_HOME_DIAGNOSTIC_CHANNEL,
  DESKTOP_HOME_DIAGNOSTIC_EVENT,
  DESKTOP_NETWORK_DIAGNOSTIC_CHANNEL,
  DESKTOP_NETWORK_DIAGNOSTIC_SCHEME,
  DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL,
  DESKTOP_TIME_ZONE_CHANNEL,
} from "../shared/ipc/channels.ts";

type FinishPhase = ReturnType<typeof beginFileSelectionPhase>;

/** Times the file dialogs of the skill hub; it reads no name, path or content. */
export function observeSkillFileSelection(
  page: Document,
  report: (diagnostic: FileSelectionDiagnostic) => void,
): () => void {
  // Holds at most one entry, since begin cancels what is open before it adds another.
  const open = new Map<EventTarget, FinishPhase>();

  const begin = ({ target }: Event) => {
    // A second click on an input whose phase is still open must not restart its timing.
    if (!(target instanceof HTMLInputElement) || target.type !== "file" || open.has(target)) return;
    if (!target.closest('[data-file-selection-source="skill-hub"]')) return;
    // A click on another input ends the earlier phase as canceled, even though no event came for
    // it.
    for (const finish of open.values()) finish("canceled");
    open.clear();
    const source = target.hasAttribute("webkitdirectory") ? "skill-folder" : "skill-file";
    open.set(target, beginFileSelectionPhase(report, crypto.randomUUID(), source, "dialog"));
  };
  const end = ({ target, type }: Event) => {
    if (!target) return;
    // Text fields and selects fire "change" too; they have no entry here, so nothing is reported
    // for them.
    open.get(target)?.(type === "cancel" ? "canceled" : "completed");
    open.delete(target);
  };

  // Capturing on the document sees these events even where a handler further down stops them from
  // bubbling.
  page.addEventListener("click", begin, true);
  page.addEventListener("change", end, true);
  page.addEventListener("cancel", end, true);
  return () => {
    page.removeEventListener("click", begin, true);
    page.removeEventListener("change", end, true);
    page.removeEventListener("cancel", end, true);
    // Phases still open are dropped without a call to their finish function.
    open.clear();
  };
}

function relayHomeDiagnostics(shell: ShellPage): void {
  window.addEventListener(DESKTOP_HOME_DIAGNOSTIC_EVENT, (event) => {
    if (event instanceof CustomEvent && typeof event.detail === "string") {
      shell.send(DESKTOP_HOME_DIAGNOSTIC_CHANNEL, event.detail);
    }
  });
}

function relayPreviewFailures(shell: ShellPage): void {
  shell.on(DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL, (payload) => {
    if (!isRecord(payload) || typeof payload["url"] !== "string") return;
    window.postMessage({ type: "corvane:preview-frame-failure", url: payload["url"] }, "*");
  });
}

/** Repeats a local copy of a host request, so that the developer tools of this page show it. */
async function replayNetworkRequest(payload: unknown): Promise<void> {
  if (!isRecord(payload) || typeof payload["url"] !== "string") return;
  const { url, method, headers, body } = payload;
  // Only the diagnostic scheme is replayed, never an ordinary web address. A url that can't be
  // parsed gives null and stops here as well.
  if (URL.parse(url)?.protocol !== `${DESKTOP_NETWORK_DIAGNOSTIC_SCHEME}:`) return;
  const response = await fetch(url, {
    method: method as string,
    headers: headers as Record<string, string>,
    ...(typeof body === "string" ? { body } : {}),
    credentials: "omit",
    cache: "no-store",
    redirect: "error",
  });
  // Reads the body to its end, so that the copied request also completes.
  await response.arrayBuffer();
}

const TIME_ZONE_CHECK_MS = 60_000;

/** Returns a function that tells the host of another time zone before it gets to do anything in it. */
export function relayTimeZone(shell: Pick<ShellPage, "send">): () => void {
  // Undefined at first, so the first check sends the zone it finds. After that only changes go
  // out: zones A, A, B send A and B.
  let told: string | undefined;
  const tell = () => {
    const timeZone = systemTimeZone();
    if (timeZone !== told) shell.send(DESKTOP_TIME_ZONE_CHANNEL, (told = timeZone));
  };
  tell();
  // Covers a page that makes no requests, where nothing else would call tell.
  setInterval(tell, TIME_ZONE_CHECK_MS);
  return tell;
}

/** What the bridge passes on between page and host beside the request object; top frames only. */
export function startRelays(shell: ShellPage): void {
  relayHomeDiagnostics(shell);
  const stop = observeSkillFileSelection(document, (diagnostic) =>
    shell.send(DESKTOP_FILE_SELECTION_DIAGNOSTIC_CHANNEL, diagnostic),
  );
  window.addEventListener("pagehide", stop, { once: true });
  relayPreviewFailures(shell);
  shell.on(DESKTOP_NETWORK_DIAGNOSTIC_CHANNEL, (payload) => {
    // A failed replay affects the diagnostic copy alone, so its rejection ends here instead of
    // surfacing as unhandled.
    replayNetworkRequest(payload).catch(() => undefined);
  });
}
