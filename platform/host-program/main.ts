/**
 * The host program: the worker that runs the executions assigned to this computer, and a few commands
 * that the desktop checks its installation with. The build makes `bin/corvane` of it.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  CLI_SCHEMA,
  DEVICE_ACCESS_TOKEN,
  HANDOFF_PEER_COMMAND,
  JSON_OUTPUT,
  WORKER_COMMAND,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { runCommand } from "./commands.ts";
import { DAEMON_COMMAND, runDaemon } from "./daemon.ts";
import { verifyHandoffPeer } from "./handoffPeer.ts";
import { runWorker } from "./worker/worker.ts";

const USAGE = `Usage: corvane daemon COMMAND

  setup --server-url ADDRESS --workspace-id ID   make this computer run your agents' tasks
                                                 (with an API token in ${DEVICE_ACCESS_TOKEN})
  start, stop, status                            the background process
  install, uninstall                             start it with each login to this computer
  disconnect                                     end it, and remove this computer from the workspace
  logs [--lines COUNT]                           its latest messages`;
const MISUSED = ["CLI_COMMAND_UNSUPPORTED", "CLI_ARGUMENTS_INVALID"];

// It never asks anything.
const words = process.argv.slice(2).filter((word) => word !== "--non-interactive");
const isJson = JSON_OUTPUT.every((word, index) => words[index] === word);

try {
  if (words[0] === WORKER_COMMAND) await runWorker(process.env);
  else if (words[0] === DAEMON_COMMAND) await runDaemon();
  else if (words[0] === HANDOFF_PEER_COMMAND)
    console.log(JSON.stringify(verifyHandoffPeer(Number(words[1]))));
  else {
    const data = await runCommand(words.slice(isJson ? JSON_OUTPUT.length : 0));
    console.log(
      isJson ? JSON.stringify({ schema: CLI_SCHEMA, ok: true, data }) : Object.values(data).join(" "),
    );
  }
} catch (failure) {
  const code = failureCode(failure) ?? "CLI_COMMAND_FAILED";
  console.error(isJson ? JSON.stringify({ schema: CLI_SCHEMA, ok: false, error: { code } }) : code);
  if (!isJson && MISUSED.includes(code)) console.error(`\n${USAGE}`);
  process.exitCode = 1;
}
