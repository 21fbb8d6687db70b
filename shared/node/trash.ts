import { createHash } from "node:crypto";
import { cp, lstat, mkdir, open, rename, rm, stat } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { windowsPowerShell } from "./systemPrograms.ts";
import { runTool } from "./systemTools.ts";

/** Called with the file's path as its only argument. */
const MAC_SCRIPT = `function run([file]) {
  ObjC.import("Foundation");
  const url = $.NSURL.fileURLWithPath(file);
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, null))
    throw new Error("This file can't be moved to the trash");
}`;

/**
 * Reads the path from its input, since a command line would have to quote it. Where there is no recycle bin, as on
 * network drives, Windows asks before it deletes for good.
 */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::InputEncoding = [Text.Encoding]::UTF8
$file = [Console]::In.ReadToEnd()
Add-Type -AssemblyName Microsoft.VisualBasic
$method = if (Test-Path -LiteralPath $file -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
[Microsoft.VisualBasic.FileIO.FileSystem]::$method($file, 'AllDialogs', 'SendToRecycleBin')`;

export async function moveToTrash(
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
  file: string,
): Promise<void> {
  if (!path.isAbsolute(file)) throw new Error("Only absolute paths can be moved to the trash");
  await lstat(file);
  if (platform !== "darwin" && platform !== "win32") return moveToDesktopTrash(environment, file);
  const { code, stderr } =
    platform === "darwin"
      ? await runTool("/usr/bin/osascript", ["-l", "JavaScript", "-e", MAC_SCRIPT, file], environment)
      : await runTool(
          windowsPowerShell(environment),
          ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_SCRIPT],
          environment,
          file,
        );
  if (code !== 0) throw new Error(stderr.trim() || "The system did not move the file to the trash");
}

const hasCode = (failure: unknown, ...codes: string[]) =>
  codes.includes((failure as NodeJS.ErrnoException).code ?? "");

const encodePath = (file: string) => file.split("/").map(encodeURIComponent).join("/");

/** The topmost folder of the disk that holds the file. */
async function mountPoint(file: string): Promise<string> {
  let top = path.dirname(file);
  const { dev } = await stat(top);
  while (path.dirname(top) !== top && (await stat(path.dirname(top))).dev === dev) top = path.dirname(top);
  return top;
}

/**
 * The trash of freedesktop.org: the user's own, or for another disk one at its top, as moving a folder from
 * disk to disk could fail halfway. Only where a disk takes none is the file copied.
 */
async function moveToDesktopTrash(environment: NodeJS.ProcessEnv, file: string): Promise<void> {
  const data = environment["XDG_DATA_HOME"] || path.join(environment["HOME"] ?? os.homedir(), ".local/share");
  const home = path.join(data, "Trash");
  try {
    return await moveInto(home, file, file, rename);
  } catch (failure) {
    if (!hasCode(failure, "EXDEV")) throw failure;
  }
  const top = await mountPoint(file);
  try {
    await moveInto(path.join(top, `.Trash-${os.userInfo().uid}`), path.relative(top, file), file, rename);
  } catch (failure) {
    if (!hasCode(failure, "EACCES", "EPERM", "EROFS", "EXDEV")) throw failure;
    await moveInto(home, file, file, async (from, to) => {
      await cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
      await rm(from, { recursive: true });
    });
  }
}

async function moveInto(
  trash: string,
  recordedPath: string,
  file: string,
  move: (from: string, to: string) => Promise<void>,
): Promise<void> {
  const [files, info] = [path.join(trash, "files"), path.join(trash, "info")];
  for (const folder of [files, info]) await mkdir(folder, { recursive: true, mode: 0o700 });
  const deleted = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const record = `[Trash Info]\nPath=${encodePath(recordedPath)}\nDeletionDate=${deleted}\n`;
  for (let attempt = 1; ; attempt += 1) {
    const name = trashName(path.basename(file), attempt);
    const entry = path.join(info, `${name}.trashinfo`);
    // Whoever makes the record owns the name.
    const handle = await open(entry, "wx", 0o600).catch((failure: unknown) => {
      if (hasCode(failure, "EEXIST") && attempt < 10_000) return undefined;
      throw failure;
    });
    if (!handle) continue;
    try {
      await handle.writeFile(record);
      await handle.close();
      return await move(file, path.join(files, name));
    } catch (failure) {
      await rm(entry, { force: true });
      throw failure;
    }
  }
}

/** A name of 255 bytes has no room for what is added to it. */
function trashName(name: string, attempt: number): string {
  if (Buffer.byteLength(name) > 230) {
    const { ext } = path.parse(name);
    const digest = createHash("sha256").update(`${name}\0${attempt}`).digest("hex").slice(0, 32);
    return digest + (Buffer.byteLength(ext) <= 32 ? ext : "");
  }
  return attempt === 1 ? name : `${path.parse(name).name}.${attempt}${path.parse(name).ext}`;
}
