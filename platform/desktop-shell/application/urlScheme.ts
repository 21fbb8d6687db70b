import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

export interface UrlSchemeHandler {
  readonly scheme: string;
  readonly applicationId: string;
  readonly name: string;
  readonly icon: string;
  /** What starts the application; the address comes behind it. */
  readonly command: readonly string[];
}

/** Quotes an argument for a desktop entry's `Exec` line; simple openers do not support quotes. */
function execArgument(text: string): string {
  const escaped = text.replaceAll("%", "%%");
  return /^[\w@%+=:,./-]+$/.test(escaped) ? escaped : `"${escaped.replaceAll(/["`$\\]/g, "\\$&")}"`;
}

export function desktopEntry({ scheme, name, icon, command }: UrlSchemeHandler): string {
  // The value as a whole is escaped once more.
  const exec = command.map(execArgument).join(" ").replaceAll("\\", "\\\\");
  return `[Desktop Entry]
Type=Application
Name=${name}
Icon=${icon}
Exec=${exec} %u
MimeType=x-scheme-handler/${scheme};
NoDisplay=true
`;
}

/** Writes nothing when the entry is unchanged, so a handler that the user chose since is kept. */
export async function registerWithXdg(handler: UrlSchemeHandler, sharedData: string): Promise<void> {
  const folder = path.join(sharedData, "applications");
  const fileName = `${handler.applicationId}.desktop`;
  const file = path.join(folder, fileName);
  const entry = desktopEntry(handler);
  if ((await readFile(file, "utf8").catch(() => "")) === entry) return;
  await mkdir(folder, { recursive: true });
  await writeFile(file, entry);
  await run("xdg-mime", ["default", fileName, `x-scheme-handler/${handler.scheme}`]);
}

export async function registerWithWindows(
  { scheme, command }: UrlSchemeHandler,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  const reg = path.join(environment.SystemRoot ?? "C:\\Windows", "System32", "reg.exe");
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const open = [...command, "%1"].map((part) => `"${part}"`).join(" ");
  const set = (...parts: string[]) => run(reg, ["add", ...parts, "/f"], { windowsHide: true });
  await set(key, "/ve", "/d", `URL:${scheme}`);
  await set(key, "/v", "URL Protocol", "/d", "");
  await set(`${key}\\shell\\open\\command`, "/ve", "/d", open);
}
