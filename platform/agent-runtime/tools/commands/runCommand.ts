import { readFile } from "node:fs/promises";
import path from "node:path";
import { count, flag, optional, text } from "../input.ts";
import { defineTool, ToolFailure } from "../tool.ts";
import { showFilesHere } from "../files/namedFile.ts";
import { keptModules, keptRecipes } from "../files/recipes.ts";
import { lookAround } from "./lookAround.ts";
import { renameFiles } from "./renameFiles.ts";
import { RunningCommand } from "./runningCommand.ts";
import { forgetCommands, judgeCommand } from "./sameCommand.ts";
import { shellName } from "./shell.ts";
import { startedScripts } from "./startedScripts.ts";

const WAIT_SECONDS = 120;
const MAX_SECONDS = 3_600;
/** Until a server says where it listens, or why it doesn't. */
const KEPT_WAIT_SECONDS = 5;

export const runCommand = defineTool({
  name: "run_command",
  kind: "execute",
  isReadOnly: false,
  readsFirst: true,
  description: `Runs a command with ${shellName}, each time anew in the working folder. The user is asked first. It gets no input. What still runs when your answer is finished is ended.`,
  fields: {
    command: text(),
    seconds: optional(
      count(
        `How long to wait for its end: ${WAIT_SECONDS} seconds unless given. After that it goes on, and you can look at it again.`,
      ),
    ),
    keepRunning: optional(
      flag(
        "True only for what the user is to look at after your answer, such as a page that it serves: it runs until they want it stopped.",
      ),
    ),
  },
  title: ({ command: name }, translate) => translate("run", { name }),
  async run({ command, seconds, keepRunning = false }, context) {
    const done = (await lookAround(command, context)) ?? (await renameFiles(command, context));
    if (done) return done;
    const { turn, permits } = context;
    const { session } = turn;
    const { commands } = session;
    const [recipes, modules] = await Promise.all([keptRecipes(session), keptModules(session)]);
    const started = await startedScripts(command, [...recipes.keys()], modules, context);
    const { paths, loaded } = started;
    // One that is new is shown like the scripts.
    const changed = [...modules].filter(([name, original]) => original && loaded.includes(name));
    const originals = new Map([...recipes, ...changed]);
    const scripts = await showFilesHere(context, [...paths, ...loaded], originals);
    const { runsMore } = started;
    const facts = runsMore ? () => ({ runsMore }) : undefined;
    const readText = (name: string) => readFile(path.resolve(session.cwd, name), "utf8").catch(() => "");
    const { digests } = scripts;
    const texts = await Promise.all(
      Object.keys(digests).map(async (name) => [name, await readText(name)] as const),
    );
    const sameRun = { command, keepRunning, digests };
    const { reach, reachesOthers } = judgeCommand(sameRun, new Map(texts), await readText("package.json"));
    await permits.require("command", undefined, undefined, facts, runsMore ? undefined : reach);
    if (reachesOthers) forgetCommands(session);
    await scripts.check();
    const running = await RunningCommand.start(command, started.paths, keepRunning, context);
    commands.add(session.id, running);
    turn.atEnd(async () => {
      if (!keepRunning) await commands.end(running);
      await running.settle(turn);
    });
    const wait = seconds ?? (keepRunning ? KEPT_WAIT_SECONDS : WAIT_SECONDS);
    try {
      return await running.look(Math.min(wait, MAX_SECONDS), context);
    } catch (failure) {
      const ending = commands.end(running);
      context.report({ resources: running.resources() });
      await ending;
      throw failure;
    }
  },
});

export const lookAtCommand = defineTool({
  name: "look_at_command",
  kind: "other",
  isReadOnly: false,
  description: "Shows what a command that still runs has written since you last looked, or stops it.",
  fields: {
    id: optional(text("As you were told it; without it you get a list of what runs.")),
    seconds: optional(count("How long to wait for its end; without it you see at once how it stands.", 0)),
    stop: optional(flag()),
  },
  title: ({ stop }, translate) => translate(stop ? "stopCommand" : "lookAtCommand"),
  async run({ id, seconds = 0, stop = false }, context) {
    const { commands, id: sessionId } = context.turn.session;
    const started = commands.of(sessionId);
    if (id === undefined && !stop) {
      const lines = started.map(
        (each) => `${each.id}: ${each.command}${each.hasEnded ? " (has ended)" : ""}`,
      );
      return { text: lines.join("\n") || "(None runs.)" };
    }
    const command = started.find((each) => each.id === id?.trim());
    if (!command) throw new ToolFailure("TOOL_INPUT_INVALID", `No command ${id ?? "without an id"} runs.`);
    if (stop) await commands.end(command);
    return command.look(Math.min(seconds, MAX_SECONDS), context);
  },
});
