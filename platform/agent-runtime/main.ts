/**
 * `node main.ts acp --cwd <folder>` serves any number of agent sessions over standard input and output.
 * `--script <file>`, or the variable CORVANE_AGENT_RUNTIME_SCRIPT, plays a file of turns instead of
 * asking a model: see scripted/script.ts. `node main.ts setup` explains where models are configured.
 *
 * It never outlives the application that started it, and takes along what its tools have started.
 */
import { parseArgs } from "node:util";
import { runTurn } from "./loop/runTurn.ts";
import { Agent } from "./protocol/agent.ts";
import { Connection, type Peer } from "./protocol/connection.ts";
import { readScript } from "./scripted/script.ts";
import { ScriptedAgent } from "./scripted/scriptedAgent.ts";
import { printModelSetup } from "./setup.ts";
import { describeTools } from "./tools/toolTable.ts";

const OWNER_CHECK_MS = 1_000;
/** The end of a parent closes the standard input, so that check is only a fallback. */
const PARENT_CHECK_MS = 30_000;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  strict: false,
  options: { cwd: { type: "string" }, script: { type: "string" } },
});
if (positionals[0] === "setup") {
  printModelSetup();
  process.exit();
}
if (positionals[0] !== "acp") {
  console.error("Usage: acp --cwd <folder> [--script <file>] | setup --cwd <folder>");
  process.exit(2);
}

const scriptFile = values.script ?? process.env.CORVANE_AGENT_RUNTIME_SCRIPT;
const connected = () => connection;
const scripted = scriptFile ? new ScriptedAgent(readScript(String(scriptFile)), connected) : undefined;
const agent: Agent = new Agent(connected, scripted?.runTurn ?? runTurn);
const peer: Peer = scripted?.before(agent) ?? agent;
const connection: Connection = new Connection(process.stdin, process.stdout, peer);

if (!scripted) void describeTools();

// One session's failure must not end the others.
process.on("unhandledRejection", (failure) => console.error(String(failure)));

let ending = false;
async function end(): Promise<void> {
  if (ending) return;
  ending = true;
  // Also when a log can't be closed.
  await agent.closeAll().finally(() => process.exit());
}

for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => void end());
process.stdin.on("end", () => void end()).on("error", () => void end());
process.stdout.on("error", () => void end());

const owner = Number(process.env.CORVANE_DESKTOP_OWNER_PID);
if (owner) {
  setInterval(
    () => {
      try {
        process.kill(owner, 0);
      } catch (failure) {
        if ((failure as NodeJS.ErrnoException).code === "ESRCH") void end();
      }
    },
    owner === process.ppid ? PARENT_CHECK_MS : OWNER_CHECK_MS,
  );
}
