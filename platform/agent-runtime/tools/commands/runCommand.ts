import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { Throttle } from "../../protocol/throttle.ts";
import { singleLine } from "../../protocol/updates.ts";
import { trackFolderChanges } from "./folderChanges.ts";
import { CommandOutput } from "./commandOutput.ts";
import { count, optional, text } from "../input.ts";
import { shellName, startCommand, stopCommand } from "./shell.ts";
import { defineTool } from "../tool.ts";

const LIMIT_SECONDS = 120;
const MAX_SECONDS = 3_600;
const SHOW_EVERY_MS = 300;
/**
 * What a command has left in the background may hold its output open for ever. The last of the command's own
 * comes within a few rounds of this program, however long these take.
 */
const LAST_ROUNDS = 5;
const ROUND_MS = 20;

async function lastRounds(): Promise<void> {
  for (let round = 0; round < LAST_ROUNDS; round += 1) await delay(ROUND_MS);
}

export const runCommand = defineTool({
  name: "run_command",
  kind: "execute",
  isReadOnly: false,
  description: `Runs a command with ${shellName}, each time anew in the working folder. The user is asked first. It gets no input. What it leaves in the background runs until your answer is finished.`,
  fields: {
    command: text("The command."),
    seconds: optional(
      count(`When to stop it; after ${LIMIT_SECONDS} seconds unless given, ${MAX_SECONDS} at most.`),
    ),
  },
  title: ({ command: name }, translate) => translate("run", { name }),
  async run({ command, seconds: given = LIMIT_SECONDS }, { turn, signal, permits, report }) {
    await permits.require("command");
    const seconds = Math.min(given, MAX_SECONDS);
    const { session, locale } = turn;
    const id = randomUUID();
    const summary = { op: "upsert", id, commandSummary: singleLine(command) };
    const output = new CommandOutput(path.join(session.outputFolder, `${id}.txt`), locale);
    await mkdir(session.outputFolder, { recursive: true, mode: 0o700 });
    const changedFiles = await trackFolderChanges(session.cwd);
    signal.throwIfAborted();
    const child = startCommand(command, session.cwd);
    const reportStatus = (status: string) => report({ resources: { processes: [{ ...summary, status }] } });
    reportStatus("running");
    turn.atEnd(() => stopCommand(child));

    const progress = new Throttle(SHOW_EVERY_MS, () => report({ text: output.latest }));
    for (const stream of [child.stdout, child.stderr])
      if (stream) output.follow(stream, () => progress.trigger());

    const limit = AbortSignal.timeout(seconds * 1_000);
    const closed = once(child, "close").catch(() => undefined);
    let isTimedOut = false;
    try {
      await once(child, "exit", { signal: AbortSignal.any([signal, limit]) });
      await Promise.race([closed, lastRounds()]);
    } catch (failure) {
      reportStatus(signal.aborted || limit.aborted ? "stopped" : "failed");
      await stopCommand(child);
      signal.throwIfAborted();
      if (!limit.aborted) throw failure;
      isTimedOut = true;
    } finally {
      progress.flush();
    }
    const { exitCode, signalCode } = child;
    const ending = isTimedOut
      ? `(Stopped after ${seconds} seconds.)`
      : exitCode === 0
        ? ""
        : `(It ended with ${exitCode ?? signalCode}.)`;
    const files = await changedFiles();
    const status = isTimedOut ? "stopped" : exitCode === 0 ? "completed" : "failed";
    return {
      text: [output.finish(), ending].filter(Boolean).join("\n") || "(No output.)",
      shown: [output.latest, ending].filter(Boolean).join("\n"),
      resources: {
        processes: [{ ...summary, status, exitCode: exitCode ?? undefined }],
        files: files.length ? files : undefined,
      },
    };
  },
});
