/** A runtime that executes its client's commands literally. */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

interface Command {
  readonly id: unknown;
  readonly method: string;
  readonly params: { readonly text?: string; readonly code?: number; readonly variables?: object };
}

/**
 * Holds the variables of the latest proxy notification. Before the first one it is undefined, and
 * JSON.stringify then leaves `result` out of the answer to `told`.
 */
let told: object | undefined;

const respond = (id: unknown, result: unknown) =>
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, result })}\n`);

const commands: Record<string, (command: Command) => void> = {
  environment: ({ id }) =>
    respond(id, { ...process.env, arguments: process.argv.slice(2), cwd: process.cwd() }),
  "corvane/proxy/changed": ({ params }) => (told = params.variables),
  told: ({ id }) => respond(id, told),
  write: ({ params }) => process.stdout.write(params.text ?? ""),
  complain: ({ params }) => process.stderr.write(params.text ?? ""),
  // The callback of the empty write runs after the output queued before it, so exiting doesn't cut
  // off earlier lines.
  exit: ({ params }) => process.stdout.write("", () => process.exit(params.code)),
  hang: ({ id }) => {
    // A listener replaces Node's default of ending on SIGTERM, and the interval keeps the process
    // alive once its input has closed.
    process.on("SIGTERM", () => respond(id, "No"));
    setInterval(() => undefined, 1000);
    respond(id, process.pid);
  },
  /** Starts a program that shares stderr and ignores termination requests. */
  tool: ({ id }) => {
    const code = `process.on("SIGTERM", () => {}); setInterval(() => {}, 1000); console.log("up")`;
    const tool = spawn(process.execPath, ["-e", code], { stdio: ["ignore", "pipe", "inherit"] });
    // The tool prints only after its SIGTERM listener is set, so whoever gets this response can
    // rely on the signal being ignored.
    tool.stdout.once("data", () => respond(id, { runtime: process.pid, tool: tool.pid }));
  },
};

createInterface({ input: process.stdin }).on("line", (line) => {
  const command = JSON.parse(line) as Command;
  // A method without an entry is skipped and gets no response.
  commands[command.method]?.(command);
});
