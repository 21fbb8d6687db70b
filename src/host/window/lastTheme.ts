import { readFileSync } from "node:fs";
import path from "node:path";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";

const themeFile = (userData: string) => path.join(userData, "theme.txt");

/** The colours that the last account chose; undefined for those of the system, which a page knows by itself. */
export function readLastTheme(userData: string): "light" | "dark" | undefined {
  try {
    const theme = readFileSync(themeFile(userData), "utf8");
    return isOneOf(theme, ["light", "dark"]) ? theme : undefined;
  } catch {
    return undefined;
  }
}

/** Keeps the colours for the next window's first picture, which is there before anybody's sign-in is read. */
export function rememberTheme(userData: string): IdentityFollower {
  let known: string | undefined;
  return {
    failureCode: "DESKTOP_THEME_SAVE_FAILED",
    async reconcile(state) {
      const theme = state.authenticated ? state.appearance : "system";
      known ??= readLastTheme(userData) ?? "system";
      if (theme === known) return;
      known = theme;
      await writeFileAtomically(themeFile(userData), theme);
    },
  };
}
