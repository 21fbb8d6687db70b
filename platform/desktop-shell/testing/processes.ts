/*
 * Runs `ps` and picks out processes by their command line.
 */
import { execFileSync } from "node:child_process";

/** The processes whose command line contains the string. */
export function processesWith(text: string): { readonly pid: number; readonly command: string }[] {
  const all = execFileSync("ps", ["-A", "-ww", "-o", "pid=,args="], { encoding: "utf8" }).split("\n");
  return all.flatMap((line) => {
    const [, pid, command = ""] = /^\s*(\d+) (.*)$/.exec(line) ?? [];
    // The line " 42 node app" gives pid 42 and "node app"; this process itself is left out.
    return command.includes(text) && Number(pid) !== process.pid ? [{ pid: Number(pid), command }] : [];
  });
}
