/**
 * The host program: the worker that runs the executions assigned to this computer, and a few commands
 * that the desktop checks its installation with. The build makes `bin/corvane` of it.
 */
import { text as readText } from "node:stream/consumers";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  CLI_SCHEMA,
  DEVICE_ACCESS_TOKEN,
  HANDOFF_PEER_COMMAND,
  MACHINE_IDENTITY_COMMAND,
  WORKER_COMMAND,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { runCommand } from "./commands.ts";
import { DAEMON_COMMAND, runDaemon } from "./daemon.ts";
import { verifyHandoffPeer } from "./handoffPeer.ts";
import { answerMachineIdentity } from "./machineIdentity/command.ts";
import { failureText, isJson, text, words } from "./texts.ts";
import { runWorker } from "./worker/worker.ts";

const MISUSED = ["CLI_COMMAND_UNSUPPORTED", "CLI_ARGUMENTS_INVALID"];

try {
  if (words[0] === WORKER_COMMAND) await runWorker(process.env);
  else if (words[0] === DAEMON_COMMAND) await runDaemon();
  else if (words[0] === HANDOFF_PEER_COMMAND)
    console.log(JSON.stringify(verifyHandoffPeer(Number(words[1]))));
  else if (words[0] === MACHINE_IDENTITY_COMMAND)
    console.log(JSON.stringify(await answerMachineIdentity(await readText(process.stdin))));
  else {
    const data = await runCommand(words);
    console.log(
      isJson ? JSON.stringify({ schema: CLI_SCHEMA, ok: true, data }) : Object.values(data).join(" "),
    );
  }
} catch (failure) {
  const code = failureCode(failure) ?? "CLI_COMMAND_FAILED";
  const hints = { variable: DEVICE_ACCESS_TOKEN };
  console.error(
    isJson ? JSON.stringify({ schema: CLI_SCHEMA, ok: false, error: { code } }) : failureText(code, hints),
  );
  if (!isJson && MISUSED.includes(code)) console.error(`\n${text("usage", hints)}`);
  process.exitCode = 1;
}
