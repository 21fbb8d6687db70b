import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { DesktopShell, ShellOpener } from "../../../platform/desktop-shell/index.ts";
import { ExternalUrlPolicy, type ExternalOpener } from "../../main/shell/externalUrls.ts";

/** Kinds of files that programs show and do not run. */
const DOCUMENTS = new Set(
  [
    "bmp csv doc docx epub gif heic htm html jpeg jpg json key log m4a markdown md mov mp3 mp4 numbers",
    "odp ods odt pages pdf png ppt pptx rtf svg tif tiff tsv txt wav webm webp xls xlsx xml yaml yml",
  ].flatMap((line) => line.split(" ")),
);

/** Only a file or folder of this machine: a share's address could make it sign in to a stranger's server. */
function localPath(url: URL, platform: NodeJS.Platform): string {
  const file = url.hostname ? "" : fileURLToPath(url, { windows: platform === "win32" });
  if (!file || /^[\\/]{2}/.test(file)) throw new Error("EXTERNAL_URL_DENIED");
  return file;
}

/**
 * Whether opening it can only show something. Links are judged by what they lead to, and folders with
 * an extension are left alone, since some systems keep programs in them.
 */
async function isHarmless(file: string): Promise<boolean> {
  const extension = path.extname(file).slice(1).toLowerCase();
  return (await stat(file)).isDirectory() ? extension === "" : DOCUMENTS.has(extension);
}

export const createExternalUrlPolicy = ({ opener, application }: DesktopShell): ExternalUrlPolicy =>
  new ExternalUrlPolicy(createExternalOpener(opener, application.platform));

/** The system's handler behind the external URL policy: no link in a page ever starts a program. */
export function createExternalOpener(opener: ShellOpener, platform: NodeJS.Platform): ExternalOpener {
  return {
    async open(address) {
      const url = new URL(address);
      if (url.protocol !== "file:") return opener.openUrl(address);
      const file = await realpath(localPath(url, platform));
      return (await isHarmless(file)) ? opener.openPath(file) : opener.revealPath(file);
    },
  };
}
