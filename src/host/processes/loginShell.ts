import { spawn } from "node:child_process";
import { TOOL_PLACE_KEYS } from "@corvane/client-sdk/agentRuntime/agenticEnvironment.ts";
import type { Environment } from "./searchPath.ts";
import { signalProcessTree } from "./stopTree.ts";

const START = "__CORVANE_LOGIN_PATH_START__";
const END = "__CORVANE_LOGIN_PATH_END__";
const VALUE = "__CORVANE_LOGIN_VALUE__";
/** All shells repeat the format for each value. The path comes last, so that all is there once it is. */
const COMMAND = `printf '${VALUE}%s' ${TOOL_PLACE_KEYS.map((key) => `"$${key}"`).join(" ")}; printf '${START}%s${END}' "$PATH"`;

const TIME_OUT_MS = 3000;
const MAXIMUM_OUTPUT = 256 * 1024;

/** What stands between the last start marker and the end marker after it; profiles print banners. */
function markedValues(output: string): Environment | undefined {
  const start = output.lastIndexOf(START);
  const end = output.indexOf(END, start);
  if (start < 0 || end < 0) return undefined;
  const path = output.slice(start + START.length, end).trim();
  if (path === "") return undefined;
  const values = output.slice(0, start).split(VALUE).slice(-TOOL_PLACE_KEYS.length);
  const places = TOOL_PLACE_KEYS.map((key, at) => [key, values[at]] as const);
  return { ...Object.fromEntries(places.filter(([, value]) => value)), PATH: path };
}

/**
 * The search path and the places of tools as the user's terminal has them. The shell runs in a session of its own: an
 * interactive one would otherwise take the terminal that the application was started from.
 */
export function readLoginShellEnvironment(
  shell: string,
  timeOutMs = TIME_OUT_MS,
): Promise<Environment | undefined> {
  const reading = new Promise<Environment | undefined>((resolve) => {
    const child = spawn(shell, ["-ilc", COMMAND], { detached: true, stdio: ["ignore", "pipe", "ignore"] });
    let output = "";
    let exitCode: number | null | undefined;
    const settle = (result: Environment | undefined) => {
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
      const values = exitCode === 0 ? markedValues(output) : undefined;
      if (values) settle(values);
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
