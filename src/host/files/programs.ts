import { stat } from "node:fs/promises";
import path from "node:path";
import type { DesktopShell } from "../../../platform/desktop-shell/index.ts";

/** Kinds of files that the system starts, installs or follows to somewhere else, rather than shows. */
const PROGRAMS = new Set(
  [
    "appref-ms application bat chm cmd com cpl diagcab exe gadget hta inf jar jnlp jse lnk msc msi msix msp pif reg scf scr",
    "settingcontent-ms url vbe vbs wsf wsh xbap xll",
    "action command fileloc inetloc mpkg pkg scpt scptd terminal tool webloc workflow",
    "appimage bin deb desktop flatpakref rpm run",
  ].flatMap((line) => line.split(" ")),
);

/** Scripts that other systems show in an editor. */
const WINDOWS_PROGRAMS = new Set(["js", "pl", "py", "pyw", "pyz", "pyzw", "rb"]);

/** Whether opening the file may do something instead of showing it. */
async function startsProgram(file: string, platform: NodeJS.Platform): Promise<boolean> {
  const extension = path.extname(file).slice(1).toLowerCase();
  if (extension === "") return ((await stat(file)).mode & 0o111) !== 0;
  return PROGRAMS.has(extension) || (platform === "win32" && WINDOWS_PROGRAMS.has(extension));
}

/** For a file that anybody may have written, and a link of theirs may have led to: a program is shown where it lies. */
export const openOrReveal = async (
  { application, opener }: Pick<DesktopShell, "application" | "opener">,
  file: string,
): Promise<void> =>
  (await startsProgram(file, application.platform)) ? opener.revealPath(file) : opener.openPath(file);
