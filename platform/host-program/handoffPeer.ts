import { execFileSync } from "node:child_process";
import { readFileSync, readlinkSync } from "node:fs";
import type { handoffPeerResponse } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import type * as z from "zod/mini";

/** Node can't ask a socket who is at its other end. The system's Perl can; it prints the process and the user. */
const PEER_QUERIES: Partial<Record<NodeJS.Platform, string>> = {
  linux: `print join " ", (unpack "l3", getsockopt STDIN, 1, 17)[0, 1]`,
  darwin: `print join " ", unpack("l", getsockopt STDIN, 0, 2), (unpack "L2", getsockopt STDIN, 0, 1)[1]`,
};

function readPeer(): { pid: number; user: number } {
  const query = PEER_QUERIES[process.platform];
  if (query === undefined) throw new Error("CLI_COMMAND_UNSUPPORTED");
  const output = execFileSync("/usr/bin/perl", ["-e", query], {
    encoding: "utf8",
    stdio: ["inherit", "pipe", "ignore"],
  });
  const [pid = 0, user = -1] = output.split(" ").map(Number);
  return { pid, user };
}

/** A process's executable and the script that it runs. */
function programOf(pid: number): string {
  if (process.platform === "linux") {
    const [, script] = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0");
    return `${readlinkSync(`/proc/${pid}/exe`)} ${script}`;
  }
  const command = execFileSync("/bin/ps", ["-ww", "-o", "command=", "-p", String(pid)], { encoding: "utf8" });
  return command.split(" __corvane_")[0] ?? "";
}

/** Confirms that standard input is a connection from that process, and that it is this program's and user's. */
export function verifyHandoffPeer(claimedPid: number): z.infer<typeof handoffPeerResponse> {
  const { pid, user } = readPeer();
  if (pid !== claimedPid || user !== process.getuid?.() || programOf(pid) !== programOf(process.pid))
    throw new Error("RUNTIME_HANDOFF_PEER_DENIED");
  // Also what a run on Linux reports.
  return { schemaVersion: 1, peerPid: pid, platform: "macos", sameExecutable: true, sameUser: true };
}
