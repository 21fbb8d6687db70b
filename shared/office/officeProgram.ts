/** Where LibreOffice is installed, and how it is started and stopped without touching the user's own instance. */
import { execFile, spawn } from "node:child_process";
import { mkdir, realpath, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { windowsProgram } from "@corvane/node/systemPrograms.ts";

const MACOS_OFFICE_BINARY_SUFFIX = "/Contents/MacOS/soffice";
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_COMMAND_LENGTH = 4096;
const SHELL_NOT_FOUND = 127;

/** Of addresses. An ordinary document needs less than half of it. */
const MAX_MEMORY_KB = 2 * 1024 * 1024;

export type Environment = Readonly<Record<string, string | undefined>>;

export interface OfficeRunOptions {
  readonly cwd: string;
  readonly env: Environment;
  readonly platform: string;
  readonly timeout: number;
}

export function localOfficeCommandCandidates(platform: string, env: Environment): string[] {
  const configured = [env["CORVANE_FILES_PREVIEW_OFFICE_COMMAND"], env["CORVANE_LIBREOFFICE_COMMAND"]]
    .map((value) => value?.trim() ?? "")
    .filter((value) => value !== "" && value.length <= MAX_COMMAND_LENGTH && !hasControlCharacter(value));
  // On macOS a program on the search path leads into the same bundle, and started directly it shows its windows.
  const installed =
    platform === "darwin"
      ? ["LibreOffice", "LibreOfficeDev"].map(
          (name) => `/Applications/${name}.app${MACOS_OFFICE_BINARY_SUFFIX}`,
        )
      : [...(platform === "win32" ? windowsPaths(env) : UNIX_PATHS), "soffice", "libreoffice"];
  return [...new Set([...configured, ...installed])];
}

const UNIX_PATHS = ["/usr/bin/libreoffice", "/usr/bin/soffice", "/usr/local/bin/soffice"];

const windowsPaths = (env: Environment) =>
  [env["ProgramFiles"], env["ProgramFiles(x86)"]].flatMap((root) =>
    root?.trim()
      ? ["soffice.com", "soffice.exe"].map((name) => path.win32.join(root, "LibreOffice", "program", name))
      : [],
  );

/** The file that a candidate leads to, as far as that can be determined: most are links to one installation. */
export async function resolveProgram(command: string, env: Environment): Promise<string> {
  const folders = path.isAbsolute(command) ? [""] : (env["PATH"]?.split(path.delimiter) ?? []);
  for (const folder of folders) {
    const file = await realpath(path.join(folder, command)).catch(() => undefined);
    if (file) return file;
  }
  return command;
}

/**
 * What the program must not do with a document from outside: fetch what it links to. All its requests go to a
 * proxy that doesn't exist. The redaction engine has the same settings (`conversion.py`).
 */
export const OFFICE_SETTINGS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
  <item oor:path="/org.openoffice.Office.Common/Security/Scripting">
    <prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop>
  </item>
  <item oor:path="/org.openoffice.Inet/Settings">
    <prop oor:name="ooInetProxyType" oor:op="fuse"><value>2</value></prop>
    <prop oor:name="ooInetNoProxy" oor:op="fuse"><value></value></prop>
    <prop oor:name="ooInetHTTPProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPProxyPort" oor:op="fuse"><value>1</value></prop>
    <prop oor:name="ooInetHTTPSProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPSProxyPort" oor:op="fuse"><value>1</value></prop>
    <prop oor:name="ooInetFTPProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetFTPProxyPort" oor:op="fuse"><value>1</value></prop>
  </item>
</oor:items>
`;

export async function writeOfficeSettings(profile: string): Promise<void> {
  await mkdir(path.join(profile, "user"), { recursive: true, mode: 0o700 });
  await writeFile(path.join(profile, "user", "registrymodifications.xcu"), OFFICE_SETTINGS, { mode: 0o600 });
}

/** A small document can be made to fill any memory, so the program gets only so much where the system can limit it. */
export function localOfficeInvocation(command: string, args: readonly string[], platform: string) {
  if (platform === "linux") {
    const limited = `ulimit -v ${MAX_MEMORY_KB}; exec "$0" "$@"`;
    return { command: "/bin/sh", args: ["-c", limited, command, ...args] };
  }
  // On macOS the launcher starts a new instance, hidden and in the background, and waits for it.
  if (platform !== "darwin" || !command.endsWith(MACOS_OFFICE_BINARY_SUFFIX)) return { command, args };
  const bundle = command.slice(0, -MACOS_OFFICE_BINARY_SUFFIX.length);
  return { command: "/usr/bin/open", args: ["-W", "-n", "-j", "-g", "-a", bundle, "--args", ...args] };
}

function kill(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has ended already.
  }
}

/** The program is a launcher on every system, so its whole process tree ends with it. */
export function runOffice(
  program: string,
  values: readonly string[],
  { cwd, env, platform, timeout }: OfficeRunOptions,
): Promise<void> {
  const { command, args } = localOfficeInvocation(program, values, platform);
  const hasGroups = process.platform !== "win32";
  const child = spawn(command, args, {
    cwd,
    // An instance that is killed doesn't remove its temporary files.
    env: { ...env, TMPDIR: cwd, TMP: cwd, TEMP: cwd },
    windowsHide: true,
    detached: hasGroups,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const stop = () => {
    if (child.pid === undefined) return;
    if (hasGroups) kill(-child.pid);
    else if (child.exitCode === null)
      execFile(
        windowsProgram("taskkill.exe"),
        ["/PID", String(child.pid), "/T", "/F"],
        { windowsHide: true },
        () => child.kill(),
      );
  };
  for (const stream of [child.stdout, child.stderr]) {
    let length = 0;
    stream.on("data", (chunk: Buffer) => (length += chunk.length) > MAX_OUTPUT_BYTES && stop());
  }
  const timer = setTimeout(stop, timeout);
  process.once("exit", stop);
  return new Promise<void>((resolve, reject) => {
    child.once("error", reject);
    child.once("exit", (code) => {
      const isMissing = code === SHELL_NOT_FOUND && platform === "linux";
      if (code === 0) resolve();
      else reject(Object.assign(new Error("OFFICE_CONVERTER_FAILED"), isMissing && { code: "ENOENT" }));
    });
  }).finally(() => {
    clearTimeout(timer);
    process.off("exit", stop);
    stop();
  });
}

/** Killing the macOS launcher doesn't end what it started. Only this conversion's own instance has this argument. */
export async function stopOfficeProcessesForProfile(profileArgument: string): Promise<void> {
  const listing = await promisify(execFile)("/bin/ps", ["-axo", "pid=,command="], {
    maxBuffer: 4 * MAX_OUTPUT_BYTES,
  }).catch(() => undefined);
  for (const line of listing?.stdout.split("\n") ?? []) {
    const pid = Number(/^ *(\d+) /.exec(line)?.[1]);
    const isOurs = line.includes(MACOS_OFFICE_BINARY_SUFFIX) && line.includes(profileArgument);
    if (isOurs && Number.isSafeInteger(pid) && pid >= 2 && pid !== process.pid) kill(pid);
  }
}

/** With a profile of its own, LibreOffice on macOS may miss the system's fonts and draw Chinese text as boxes. */
export async function prepareOfficeFonts(directory: string, env: Environment): Promise<string> {
  const [cache, file] = [path.join(directory, "font-cache"), path.join(directory, "fonts.conf")];
  const escape = (text: string) =>
    text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const folders = [
    env["SAL_FONTPATH"],
    "/System/Library/Fonts",
    "/System/Library/Fonts/Supplemental",
    "/Library/Fonts",
  ];
  const lines = [
    '<?xml version="1.0"?>',
    '<!DOCTYPE fontconfig SYSTEM "urn:fontconfig:fonts.dtd">',
    "<fontconfig>",
    ...folders.flatMap((folder) => (folder ? `  <dir>${escape(folder)}</dir>` : [])),
    `  <cachedir>${escape(cache)}</cachedir>`,
    "</fontconfig>\n",
  ];
  await mkdir(cache, { mode: 0o700 });
  await writeFile(file, lines.join("\n"), { mode: 0o600 });
  return file;
}
