// Sees to the browser that draws the window, and to its letters. Plain JavaScript without dependencies, as in
// setup.mjs.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { findBrowser } from "../platform/desktop-shell/browser/find.mjs";
import { installSystemPackages } from "./systemPackages.mjs";

/**
 * Other systems are taken to have the letters. fc-list may succeed and still list nothing, so its
 * output counts as well as its status.
 */
function showsChinese() {
  if (process.platform !== "linux") return true;
  const result = spawnSync("fc-list", [":lang=zh-cn", "family"], { encoding: "utf8" });
  return result.status === 0 && result.stdout.trim() !== "";
}

/** Ubuntu's package of that name only fetches the snap. */
function hasChromiumPackage() {
  try {
    // The quote is optional, as the file may have ID=ubuntu or ID="ubuntu". A system that has
    // ubuntu just in ID_LIKE doesn't match and gets the package.
    return !/^ID="?ubuntu\b/m.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return true;
  }
}

/**
 * Looks for browser and letters, installs what is missing, then looks again. A browser still
 * missing stops the start with an error, while missing letters bring a warning.
 */
export async function prepareWindow() {
  const isDrawn = findBrowser() !== undefined;
  const isReadable = showsChinese();
  if (isDrawn && isReadable) return;
  const browser = isDrawn || !hasChromiumPackage() ? [] : ["chromium", "chromium-sandbox"];
  const packages = [...browser, ...(isReadable ? [] : ["fonts-noto-cjk", "fontconfig"])];
  // With a browser already there, just fonts can be missing, and the window works without them.
  const byHand = await installSystemPackages(packages, { isOptional: isDrawn });
  if (!findBrowser()) {
    const snap = existsSync("/snap/bin/chromium")
      ? "\nChromium from a snap can't do it, as it may not write below ~/.config."
      : "";
    const example = byHand && browser.length > 0 ? `\nFor example: ${byHand}` : "";
    throw new Error(
      `The window needs a browser. Install Chromium, Google Chrome or Microsoft Edge, or name one in CORVANE_BROWSER, and start again.${snap}${example}`,
    );
  }
  if (!isReadable && !showsChinese()) {
    const font = byHand ? `: ${byHand}` : ", such as Noto Sans CJK.";
    console.warn(`Chinese letters show as boxes until you install a font that has them${font}`);
  }
}
