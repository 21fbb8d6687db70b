import { mkdir } from "node:fs/promises";
import path from "node:path";
import { runProcess } from "../engine/childProcess.ts";
import type { DesensitizationDiagnostic } from "./diagnostic.ts";
import { safeComponentPath } from "./records.ts";

/** Another tar on the search path of Windows would take a drive letter for a computer's name. */
const tarProgram = () =>
  process.platform === "win32"
    ? path.win32.join(process.env.SystemRoot ?? "C:\\Windows", "System32", "tar.exe")
    : "tar";

/** tar escapes names that its locale can't show, and GNU tar takes options from its environment. */
function tarEnvironment(): Record<string, string> {
  const { TAR_OPTIONS: _options, ...environment } = process.env as Record<string, string>;
  return { ...environment, LC_ALL: process.platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8" };
}

export interface ArchiveTask {
  readonly signal: AbortSignal;
  readonly diagnostic?: DesensitizationDiagnostic | undefined;
}

export const tar = ({ signal, diagnostic }: ArchiveTask, ...args: readonly string[]): Promise<string> =>
  runProcess(tarProgram(), args, { signal, env: tarEnvironment(), ...(diagnostic && { diagnostic }) });

const linesOf = (text: string) => text.split(/\r?\n/).filter(Boolean);

/** Refuses names that lead out of the directory, and anything but files and directories. */
export function checkArchiveListing(
  names: string,
  details: string,
  maximum: number,
  isExpected: (name: string, isDirectory: boolean) => boolean = () => true,
): void {
  const listed = linesOf(names);
  const isSafe = listed.every((name) => {
    const isDirectory = name.endsWith("/");
    const own = isDirectory ? name.slice(0, -1) : name;
    return safeComponentPath(own) && isExpected(own, isDirectory);
  });
  const isPlain = linesOf(details).every((line) => /^[d-]/.test(line));
  if (listed.length > maximum || !isSafe || !isPlain) throw new Error("DESENSITIZATION_ARCHIVE_INVALID");
}

/** Into a directory that must not exist yet. */
export async function extractArchive(task: ArchiveTask, archive: string, directory: string): Promise<void> {
  await mkdir(directory, { mode: 0o700 });
  await tar(task, "-xzpf", archive, "-C", directory);
}
