import { execFile } from "node:child_process";
import { setImmediate as nextRound } from "node:timers/promises";
import { promisify } from "node:util";
import { windowsPowerShell, windowsProgram } from "@corvane/node/systemPrograms.ts";

const run = promisify(execFile);

/** Times in milliseconds. */
export interface RunningProcess {
  readonly id: number;
  readonly parent: number;
  readonly startedAt: number;
}

export interface EndedShell {
  readonly id: number;
  readonly startedAt: number;
  readonly endedAt: number;
}

/** Its dates have moments of 100 ns since 1601. */
export const LIST_PROCESSES =
  'Get-CimInstance Win32_Process | Where-Object { $_.CreationDate } | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.CreationDate.ToFileTimeUtc())" }';
const EPOCH_MS = 11_644_473_600_000;
const LIST_LIMITS = { windowsHide: true, timeout: 10_000, maxBuffer: 1 << 24 };

export const readProcesses = (list: string): RunningProcess[] =>
  list.split("\n").flatMap((line) => {
    const [, id, parent, time] = /^(\d+) (\d+) (\d+)\s*$/.exec(line) ?? [];
    return id
      ? [{ id: Number(id), parent: Number(parent), startedAt: Number(time) / 10_000 - EPOCH_MS }]
      : [];
  });

/**
 * What a shell has left running still names it as its parent. By now the shell's number may be that of another
 * process, whose children have started later.
 */
export function leftoversOf(shell: EndedShell, processes: readonly RunningProcess[]): number[] {
  const found = processes.filter(
    ({ parent, startedAt }) =>
      parent === shell.id && startedAt >= shell.startedAt && startedAt <= shell.endedAt,
  );
  for (const each of found)
    for (const child of processes)
      if (child.parent === each.id && child.startedAt >= each.startedAt && !found.includes(child))
        found.push(child);
  return found.map(({ id }) => id);
}

let list: Promise<RunningProcess[]> | undefined;

/** Commands that end together share one list, since PowerShell takes a while to start. */
function listProcesses(): Promise<RunningProcess[]> {
  list ??= nextRound().then(async () => {
    list = undefined;
    const flags = ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", LIST_PROCESSES];
    return readProcesses((await run(windowsPowerShell(), flags, LIST_LIMITS)).stdout);
  });
  return list;
}

export async function endLeftovers(shell: EndedShell): Promise<void> {
  const ids = leftoversOf(shell, await listProcesses());
  if (ids.length === 0) return;
  const flags = ids.flatMap((id) => ["/PID", String(id)]);
  await run(windowsProgram("taskkill.exe"), ["/F", ...flags], { windowsHide: true });
}
