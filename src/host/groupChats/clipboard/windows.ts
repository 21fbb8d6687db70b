/*
 * Writes to and reads from the Windows clipboard through PowerShell scripts that use Windows
 * Forms. Before a write, the caller wraps its HTML with windowsClipboardHtml, and the payload then
 * goes to the script as JSON on standard input. A read returns the file list as JSON text for the
 * caller to parse.
 */
import { resolveWindowsPowerShellExecutable } from "../../processes/powerShell.ts";
import { executeFile } from "../../processes/programs.ts";
import { writeNativeClipboard } from "./nativeWrite.ts";

const PREFIX = "<html><body><!--StartFragment-->";
const SUFFIX = "<!--EndFragment--></body></html>";

/** The system's "HTML Format": its offsets count bytes. */
export function windowsClipboardHtml(fragment: string): string {
  const header = (...offsets: readonly number[]) => {
    const [html, end, start, stop] = offsets.map((offset) => String(offset).padStart(10, "0"));
    return `Version:0.9\r\nStartHTML:${html}\r\nEndHTML:${end}\r\nStartFragment:${start}\r\nEndFragment:${stop}\r\n`;
  };
  // Offsets are padded to ten digits, so the header is 105 characters long whatever its values,
  // and a header of zeros can measure it. For the fragment <p>é</p>, 9 bytes in UTF-8, the offsets
  // are 105 for the start, 137 and 146 for the fragment and 178 for the end.
  const startHtml = header(0, 0, 0, 0).length;
  const startFragment = startHtml + PREFIX.length;
  const endFragment = startFragment + Buffer.byteLength(fragment);
  const endHtml = endFragment + SUFFIX.length;
  return `${header(startHtml, endHtml, startFragment, endFragment)}${PREFIX}${fragment}${SUFFIX}`;
}

/**
 * The input encoding is set before the first read, or names outside ASCII could be garbled.
 * SetDataObject gets $true so that the data outlives this process, and the streams may be disposed
 * only after it.
 */
export const windowsWorkMessageClipboardScript = `
$ErrorActionPreference = 'Stop'
[Console]::InputEncoding = New-Object System.Text.UTF8Encoding $false
$payload = [Console]::In.ReadToEnd() | ConvertFrom-Json
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$data = New-Object System.Windows.Forms.DataObject
$html = $null
$image = $null
try {
  $data.SetData([System.Windows.Forms.DataFormats]::UnicodeText, $false, [string]$payload.text)
  $html = New-Object System.IO.MemoryStream (,[System.Text.Encoding]::UTF8.GetBytes([string]$payload.html))
  $data.SetData([System.Windows.Forms.DataFormats]::Html, $false, $html)
  if (@($payload.paths).Count -gt 0) {
    $files = New-Object System.Collections.Specialized.StringCollection
    foreach ($path in $payload.paths) { [void]$files.Add([string]$path) }
    $data.SetFileDropList($files)
  }
  if ($payload.imagePath) {
    $image = New-Object System.Drawing.Bitmap ([string]$payload.imagePath)
    $data.SetImage($image)
  }
  [System.Windows.Forms.Clipboard]::SetDataObject($data, $true)
} finally {
  if ($image) { $image.Dispose() }
  if ($html) { $html.Dispose() }
}
`;

/**
 * Passing the array as InputObject keeps it an array: a single file prints as a list with one
 * entry, not as a bare string, which the caller would discard.
 */
const FILE_LIST_SCRIPT =
  "[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false; Add-Type -AssemblyName System.Windows.Forms; ConvertTo-Json -Compress -InputObject @([System.Windows.Forms.Clipboard]::GetFileDropList())";

/**
 * The Windows Forms clipboard works only on a single-threaded apartment, hence -STA.
 */
const hidden = (script: string) => ["-NoLogo", "-NoProfile", "-NonInteractive", "-STA", "-Command", script];

export interface WindowsClipboardPayload {
  readonly text: string;
  readonly html: string;
  readonly paths: readonly string[];
  readonly imagePath?: string | undefined;
}

export const writeWindowsClipboard = (payload: WindowsClipboardPayload): Promise<void> =>
  writeNativeClipboard(
    resolveWindowsPowerShellExecutable(process.env),
    hidden(windowsWorkMessageClipboardScript),
    payload,
  );

export async function readWindowsClipboardFiles(timeout: number): Promise<string> {
  const program = resolveWindowsPowerShellExecutable(process.env);
  return (await executeFile(program, hidden(FILE_LIST_SCRIPT), { windowsHide: true, timeout })).stdout;
}
