import { spawn } from "node:child_process";
import { signalProcessTree } from "./stopTree.ts";

const START = "__CORVANE_LOGIN_PATH_START__";
const END = "__CORVANE_LOGIN_PATH_END__";
const COMMAND = `printf '${START}%s${END}' "$PATH"`;

const TIME_OUT_MS = 3000;
const MAXIMUM_OUTPUT = 256 * 1024;

/** What stands between the last start marker and the end marker after it; profiles print banners. */
function markedPath(output: string): string | undefined {
  const start = output.lastIndexOf(START);
  const end = output.indexOf(END, start);
  if (start < 0 || end < 0) return undefined;
  return output.slice(start + START.length, end).trim() || undefined;
}

/**
 * The search path as the user's terminal has it. The shell runs in a session of its own: an
 * interactive one would otherwise take the terminal that the application was started from.
 */
export function readLoginShellPath(shell: string, timeOutMs = TIME_OUT_MS): Promise<string | undefined> {
  const reading = new Promise<string | undefined>((resolve) => {
    const child = spawn(shell, ["-ilc", COMMAND], { detached: true, stdio: ["ignore", "pipe", "ignore"] });
    let output = "";
    let exitCode: number | null | undefined;
    const settle = (result: string | undefined) => {
      clearTimeout(timer);
      process.off("exit", giveUp);
      child.stdout.destroy();
      resolve(result);
    };
    const giveUp = () => {
      signalProcessTree(child, "SIGKILL");
      settle(undefined);
    };
    // A program that the profile left running may hold the output open, so its end is not waited for.
    const settleWhenComplete = () => {
      if (exitCode === 0 && markedPath(output) !== undefined) settle(markedPath(output));
    };
    const timer = setTimeout(giveUp, timeOutMs);
    // A shell that hangs must not outlive the application.
    process.on("exit", giveUp);
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      output += text;
      if (output.length > MAXIMUM_OUTPUT) giveUp();
      else settleWhenComplete();
    });
    child.on("exit", (code) => {
      exitCode = code;
      settleWhenComplete();
    });
    child.on("close", () => settle(undefined));
    child.on("error", () => settle(undefined));
  });
  // A shell made for another processor, for one, fails without an event.
  return reading.catch(() => undefined);
}
