import { spawn } from "node:child_process";
import { text } from "node:stream/consumers";

/** The environment for programs that are no part of the application: its settings are not theirs. */
export function outsideEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !/^(?:CORVANE|NODE|npm)_/i.test(name)),
  );
}

export interface ToolResult {
  readonly code: number | null;
  readonly output: string;
  readonly stderr: string;
}

const TOOL_TIMEOUT_MS = 30_000;

/** Runs one of the system's own tools to its end, without any shell; `input` is all that it may read. */
export async function runTool(
  command: string,
  parameters: readonly string[],
  environment: NodeJS.ProcessEnv,
  input = "",
): Promise<ToolResult> {
  const tool = spawn(command, parameters, {
    env: outsideEnvironment(environment),
    windowsHide: true,
    timeout: TOOL_TIMEOUT_MS,
  });
  // A tool that ends early does not read what it is given.
  tool.stdin.on("error", () => undefined).end(input);
  const ended = new Promise<number | null>((resolve, reject) => {
    tool.once("error", reject).once("close", resolve);
  });
  const [code, output, stderr] = await Promise.all([ended, text(tool.stdout), text(tool.stderr)]);
  return { code, output, stderr };
}
