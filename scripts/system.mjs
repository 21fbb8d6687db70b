// Sees to what the system itself must have: a library for the project's Node, a browser that draws the window, and
// letters for it. Plain JavaScript without dependencies, as in setup.mjs.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { findBrowser } from "../platform/desktop-shell/browser/find.mjs";
import { installSystemPackages } from "./systemPackages.mjs";

/** Small systems lack this library; where the system doesn't tell, Node itself will. */
function hasAtomics() {
  if (process.platform !== "linux") return true;
  const { status, stdout } = spawnSync("/sbin/ldconfig", ["-p"], { encoding: "utf8" });
  // The name after the comma is that of a 64-bit architecture.
  return status !== 0 || stdout.includes("libatomic.so.1 (libc6,");
}

function showsChinese() {
  if (process.platform !== "linux") return true;
  const result = spawnSync("fc-list", [":lang=zh-cn", "family"], { encoding: "utf8" });
  return result.status === 0 && result.stdout.trim() !== "";
}

/** Ubuntu's package of that name only fetches the snap. */
function hasChromiumPackage() {
  try {
    return !/^ID="?ubuntu\b/m.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return true;
  }
}

const BROWSERS = "Google Chrome or Microsoft Edge";

/** Installs it if this user may, else throws what is to be done. All is asked for at once. */
export async function prepareSystem({ window = true } = {}) {
  const runsNode = hasAtomics();
  const isDrawn = !window || findBrowser() !== undefined;
  const isReadable = !window || showsChinese();
  if (runsNode && isDrawn && isReadable) return;

  const needed = [
    ...(runsNode ? [] : ["libatomic1"]),
    ...(isDrawn || !hasChromiumPackage() ? [] : ["chromium", "chromium-sandbox"]),
  ];
  const letters = isReadable ? [] : ["fonts-noto-cjk", "fontconfig"];
  const byHand = await installSystemPackages([...needed, ...letters], { isOptional: runsNode && isDrawn });

  const missing = [];
  if (!runsNode && !hasAtomics()) missing.push("The project's Node needs the library libatomic.so.1.");
  if (!isDrawn && !findBrowser()) {
    const browsers = hasChromiumPackage() ? `Chromium, ${BROWSERS}` : BROWSERS;
    missing.push(`The window needs a browser: ${browsers}, or another one named in CORVANE_BROWSER.`);
    if (existsSync("/snap/bin/chromium")) {
      missing.push("Chromium from a snap can't do it, as it may not write below ~/.config.");
    }
  }
  if (missing.length > 0) {
    const command = byHand && needed.length > 0 ? `\nThe system's own packages: ${byHand}` : "";
    throw new Error(`${missing.join("\n")}\nInstall what is missing and start again.${command}`);
  }
  if (!isReadable && !showsChinese()) {
    const font = byHand ? `: ${byHand}` : ", such as Noto Sans CJK.";
    console.warn(`Chinese letters show as boxes until you install a font that has them${font}`);
  }
}
