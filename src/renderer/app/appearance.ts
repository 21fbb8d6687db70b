/*
 * Writes the chosen appearance and the theme it results in onto the document's root element, and
 * tells listeners when the system's colour scheme changes.
 */
import type { Appearance } from "../../shared/identity/authState.ts";

const systemIsDark = matchMedia("(prefers-color-scheme: dark)");

/** Gives the page its colours; "system" means those of now. */
export function applyAppearance(appearance: Appearance): void {
  const system = systemIsDark.matches ? "dark" : "light";
  const theme = appearance === "system" ? system : appearance;
  const { dataset, style } = document.documentElement;
  // With "system" on a dark desktop, `theme` is "dark" while `appearance` stays "system".
  dataset["theme"] = theme;
  dataset["appearance"] = appearance;
  style.colorScheme = theme;
}

export function onSystemThemeChange(listener: () => void): () => void {
  systemIsDark.addEventListener("change", listener);
  return () => systemIsDark.removeEventListener("change", listener);
}
