import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ShellWindowOptions } from "../interface.ts";

interface Preferences {
  browser?: { app_window_placement?: Record<string, unknown> };
}

/**
 * Notes for a browser that is about to start where the window for this address goes, in the place where
 * it looks for what it remembers. Its flags would say the same of every window that it opens later.
 */
export function notePlacement(
  profile: string,
  url: string,
  { x = 0, y = 0, width, height, maximized = false }: ShellWindowOptions,
): void {
  const file = path.join(profile, "Default", "Preferences");
  const { host, pathname } = new URL(url);
  const name = `${host}_${pathname}`;
  const placement = { left: x, top: y, right: x + width, bottom: y + height, maximized };
  try {
    const preferences = readPreferences(file);
    const placements = ((preferences.browser ??= {}).app_window_placement ??= {});
    if (isDeepStrictEqual(placements[name], placement)) return;
    placements[name] = placement;
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, JSON.stringify(preferences), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch {
    // The window is put in its place when it is there.
  }
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as Preferences;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
}
