/*
 * Puts one file on the clipboard in the form that suits the platform: through PowerShell on
 * Windows, and through the shell's clipboard as a property list on macOS or as a URI list
 * elsewhere. A failure on any of these ways surfaces as one error code, with what went wrong
 * attached as its cause.
 */
import { pathToFileURL } from "node:url";
import type { ShellClipboard } from "../../../../platform/desktop-shell/index.ts";
import { resolveWindowsPowerShellExecutable } from "../../processes/powerShell.ts";
import { executeFile } from "../../processes/programs.ts";

const COPY_FAILED = "WORKBENCH_RESOURCE_COPY_FAILED";
const POWERSHELL_TIMEOUT_MS = 10_000;

// oxlint-disable-next-line no-control-regex
const NOT_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/;

export function macOsFileClipboardPropertyList(file: string): Uint8Array {
  // XML cannot hold these control characters, not even escaped, so such a path is refused before
  // any markup is built.
  if (NOT_XML.test(file)) throw new Error(COPY_FAILED);
  // The ampersand goes first: done later, it would turn a "&lt;" just inserted into "&amp;lt;".
  const escaped = file.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  return Buffer.from(
    '<?xml version="1.0" encoding="UTF-8"?>' +
      '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">' +
      `<plist version="1.0"><array><string>${escaped}</string></array></plist>`,
  );
}

/** The path travels in a variable, so that PowerShell never reads it as a command. */
async function copyWithPowerShell(file: string): Promise<void> {
  const command = "Set-Clipboard -LiteralPath $env:CORVANE_WORKBENCH_CLIPBOARD_FILE";
  await executeFile(
    resolveWindowsPowerShellExecutable(process.env),
    ["-NoLogo", "-NoProfile", "-NonInteractive", "-STA", "-Command", command],
    {
      env: { ...process.env, CORVANE_WORKBENCH_CLIPBOARD_FILE: file },
      timeout: POWERSHELL_TIMEOUT_MS,
      windowsHide: true,
    },
  );
}

/** Puts the file on the clipboard as an object that file managers paste, never as the text of its path. */
export async function copyWorkbenchResourceToClipboard(
  clipboard: ShellClipboard,
  platform: NodeJS.Platform,
  file: string,
): Promise<void> {
  try {
    // Without the await, a rejection would leave this block unseen by the catch and lack the error
    // code.
    if (platform === "win32") return await copyWithPowerShell(file);
    await clipboard.clear();
    await (platform === "darwin"
      ? clipboard.writeItem("NSFilenamesPboardType", macOsFileClipboardPropertyList(file))
      : clipboard.writeItem("text/uri-list", Buffer.from(`${pathToFileURL(file).href}\r\n`)));
  } catch (cause) {
    throw new Error(COPY_FAILED, { cause });
  }
}
