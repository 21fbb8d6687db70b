import { realpath } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { Turn } from "../sessions/turn.ts";
import { isWithin } from "../tools/files/paths.ts";
import { nameFrom } from "../tools/files/places.ts";
import { versionOf } from "../tools/files/replaceFile.ts";
import { visibleName } from "../tools/files/visibleName.ts";
import { findChangedAnswers } from "./answers.ts";
import { findFiles } from "./looks.ts";

const MAX_NAMED = 50;

const SAVED_SINCE =
  "These files have been saved since they were last read or written here, by somebody else or by a command of yours. Read them again before you rely on what was in them:";
/** There, only what the user has attached is known to lie on their computer, too. */
const SAVED_AT_HOME =
  "The user has saved these attached files anew since they sent them, and the copies in the sandbox lack that. Where your answer rests on such a copy, say that it goes by the earlier version, so that they can attach the new one:";

function listed(names: readonly string[], lead: string): string[] {
  const others = names.length - MAX_NAMED;
  const rest = others > 0 ? [`(and ${others} more)`] : [];
  return names.length > 0 ? [[lead, ...names.slice(0, MAX_NAMED).map(visibleName), ...rest].join("\n")] : [];
}

/** People correct a file, note or document between two questions. What was in it before would pass for what it says now. */
export async function tellChanges(turn: Turn): Promise<void> {
  const { session } = turn;
  const { conversation, knownFiles, root, settings } = session;
  if (session === root)
    for (const command of session.commands.of(session.id)) await command.noteChanges(session);
  const folder = await realpath(session.cwd).catch(() => session.cwd);
  // Whoever is asked next goes by what others have found here. What lies elsewhere, such as notes, isn't theirs to know.
  const others = root.conversation.looks.entries().filter(([file]) => isWithin(folder, file));
  const known = new Map([...others, ...conversation.looks]);
  // The latest come first, as there may be no time for all.
  const [found, answers] = await Promise.all([
    findFiles([...known.keys()].toReversed()),
    findChangedAnswers(turn),
  ]);
  // What comes with the message is sent there as it is now.
  const isSentNow = (file: string) =>
    settings.cloud !== undefined && turn.attachments.some(({ uri }) => uri === pathToFileURL(file).href);
  const changed = [...found].flatMap(([file, stats]) => {
    const version = versionOf(stats);
    return known.get(file) === version || isSentNow(file) ? [] : [[file, version] as const];
  });
  if (changed.length === 0 && answers.size === 0) return;
  const files = changed.map(([file]) => file);
  for (const file of files) knownFiles.delete(file);
  const text = [
    ...listed(
      files.map((file) => (settings.cloud ? path.basename(file) : nameFrom(folder, file))),
      settings.cloud ? SAVED_AT_HOME : SAVED_SINCE,
    ),
    ...listed(
      [...answers.keys()],
      "These calls give something else by now, since somebody has changed what they read. Make them again before you rely on what they gave:",
    ),
  ].join("\n\n");
  session.record("files.changed", { files, text });
  session.record("looked", { files: Object.fromEntries(changed), answers: Object.fromEntries(answers) });
}
