import { mkdirSync, readFileSync, readlinkSync, renameSync, unlinkSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import path from "node:path";
import type { ShellWindowOptions } from "../interface.ts";

/** What the browser would offer on any web page has no place in the application's windows. */
const settings = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  /** Never: by asking for a connection in advance, an embedded page would reach servers that its rules forbid. */
  net: { network_prediction_options: 2 },
};

/** The browser's own numbers; 0 is the system's theme. */
const colorSchemes = { light: 1, dark: 2 };

/**
 * Prepares the profile for a launch whose first window shows the URL. The placement is written to the
 * browser's preferences, because flags would also apply to every later window.
 */
export function prepareProfile(
  profile: string,
  url: string,
  { x = 0, y = 0, width, height, maximized = false, theme }: ShellWindowOptions,
): void {
  releaseProfile(profile);
  const { host, pathname } = new URL(url);
  const placement = { left: x, top: y, right: x + width, bottom: y + height, maximized };
  const file = path.join(profile, "Default", "Preferences");
  try {
    const browser = {
      app_window_placement: { [`${host}_${pathname}`]: placement },
      theme: { color_scheme2: theme ? colorSchemes[theme] : 0 },
    };
    const wanted = { ...settings, browser };
    const preferences = JSON.stringify(merge(readPreferences(file), wanted));
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, preferences, { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch {
    // The browser starts with what it has, and the window is put in its place when it is there.
  }
}

/**
 * A killed browser leaves a lock with the host name. If the host name has changed since, the browser would
 * prompt about a profile in use on another machine, although only this application uses it.
 */
function releaseProfile(profile: string): void {
  const mark = path.join(profile, "SingletonLock");
  try {
    const owner = readlinkSync(mark);
    if (owner.slice(0, owner.lastIndexOf("-")) !== hostname()) unlinkSync(mark);
  } catch {
    // The last browser ended in order.
  }
}

interface Preferences {
  readonly [name: string]: unknown;
}

const isGroup = (value: unknown): value is Preferences => typeof value === "object" && value !== null;

function merge(preferences: Preferences, changes: Preferences): Preferences {
  const merged = Object.entries(changes).map(([name, value]) => {
    const known = preferences[name];
    return [name, isGroup(value) ? merge(isGroup(known) ? known : {}, value) : value];
  });
  return { ...preferences, ...Object.fromEntries(merged) };
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as Preferences;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
}
