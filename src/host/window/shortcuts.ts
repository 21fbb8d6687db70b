/*
 * Decides what a key does in the main window and carries it out. The choice of action depends only
 * on the key event and the platform; the current zoom level is needed just to work out the next
 * one. The page's key filter and its key listener share that choice, so a key is withheld from the
 * page exactly when it has an action or is blocked.
 */
import type { KeyInput, ShellWebPage } from "../../../platform/desktop-shell/index.ts";

const ZOOM_STEP = 0.5;
const ZOOM_MIN = -3;
const ZOOM_MAX = 4.5;

/**
 * Also vets the zoom level read from a saved window place. NaN fails both comparisons.
 */
export const isZoomLevel = (value: unknown): value is number =>
  typeof value === "number" && value >= ZOOM_MIN && value <= ZOOM_MAX;

export type ShortcutAction =
  /** "none" leaves the key to the page, "block" swallows it. */
  | { readonly kind: "none" | "block" | "reload" | "toggle-devtools" | "close-tab" }
  | { readonly kind: "zoom"; readonly level: number };

function actionKind(
  input: KeyInput,
  platform: NodeJS.Platform,
): ShortcutAction["kind"] | "zoom-in" | "zoom-out" {
  if (input.type !== "keyDown") return "none";
  const macos = platform === "darwin";
  const command = macos ? input.meta : input.control;
  const key = input.key.toLowerCase();
  if (key === "f12" && command) return "toggle-devtools";
  // Must precede the check for the command key, since F5 alone is blocked outside macOS.
  if (key === "f5") {
    if (macos) return "none";
    return command ? "reload" : "block";
  }
  if (!command) return "none";
  // Shift doesn't matter here, but Alt does: with it, the key falls through to "none" and stays
  // with the page.
  if (key === "r" && !input.alt) return macos ? "reload" : "block";
  if (key === "=" || key === "+") return "zoom-in";
  if (key === "-" || key === "_") return "zoom-out";
  if (key === "0") return "zoom";
  return key === "w" && !input.shift ? "close-tab" : "none";
}

/** What a key does in the main window before its page gets it. */
export function desktopShortcutAction(
  input: KeyInput,
  zoomLevel: number,
  platform: NodeJS.Platform,
): ShortcutAction {
  const kind = actionKind(input, platform);
  // From 4.5, another step would give 5 and is held at 4.5.
  if (kind === "zoom-in") return { kind: "zoom", level: Math.min(zoomLevel + ZOOM_STEP, ZOOM_MAX) };
  if (kind === "zoom-out") return { kind: "zoom", level: Math.max(zoomLevel - ZOOM_STEP, ZOOM_MIN) };
  return kind === "zoom" ? { kind, level: 0 } : { kind };
}

export function installKeyboardShortcuts(
  page: ShellWebPage,
  platform: NodeJS.Platform,
  { reload, closeTab }: { readonly reload: () => void; readonly closeTab: () => void },
): void {
  const action = (input: KeyInput) => desktopShortcutAction(input, page.zoomLevel, platform);
  page.consumeKeys((input) => actionKind(input, platform) !== "none");
  page.on("key", (input) => {
    // "block" matches no branch below: withholding the key was all it asked for.
    const chosen = action(input);
    if (chosen.kind === "zoom") page.setZoomLevel(chosen.level);
    else if (chosen.kind === "reload") reload();
    else if (chosen.kind === "toggle-devtools") page.toggleDeveloperTools();
    else if (chosen.kind === "close-tab") closeTab();
  });
}
