/*
 * Carries out the agent's file, script, command and media tools against the cloud sandbox. Names
 * are first brought to their form from the working folder, and that form is the key under which
 * digests, read parts and changed files are kept. Tools that write files ask for permission, then
 * read, check and replace the old content within one `revise`, so that no other agent's write
 * comes between. Reading and scripts work on copies here, while commands run in the sandbox, which
 * reports the files they changed. The tool list is put together last, after the turn's attachments
 * have been uploaded.
 */
import { isUtf8 } from "node:buffer";
import { hash, randomUUID } from "node:crypto";
import { mkdir, realpath, rm, writeFile as writeLocalFile } from "node:fs/promises";
import path from "node:path";
import { SANDBOX_TOOLS } from "@corvane/client-sdk/cloud/sandbox.ts";
import { isString, isTextList, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { singleLine } from "../protocol/updates.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import { lookAround } from "../tools/commands/lookAround.ts";
import { namedScripts } from "../tools/commands/namedScripts.ts";
import { forgetCommands, judgeCommand } from "../tools/commands/sameCommand.ts";
import { canPrint } from "../tools/documents/brokers.ts";
import { refuseDocument } from "../tools/documents/documentJobs.ts";
import { editedDocument, isEditedInPlace } from "../tools/documents/editedDocument.ts";
import { editFileHeader, replacePassage } from "../tools/files/editFile.ts";
import { listFilesHeader } from "../tools/files/listFiles.ts";
import { readFile, readFileHeader } from "../tools/files/readFile.ts";
import { forgetFile, noteShown, noteWritten } from "../tools/files/readParts.ts";
import { keepRecipe, keptRecipes } from "../tools/files/recipes.ts";
import { writeFileHeader } from "../tools/files/writeFile.ts";
import { text } from "../tools/input.ts";
import { generationTools, makeMedia, mediaName, savedText } from "../tools/media/mediaTools.ts";
import { isOffice, remarkOn, runOnFiles, runScriptHeader, scriptReport } from "../tools/scripts/runScript.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../tools/shortenResult.ts";
import { defineTool, toToolFailure, ToolFailure, type Tool } from "../tools/tool.ts";
import { deliverFiles } from "./delivery.ts";
import { checkDocument, exportPdf, noteDocument, writeDocument } from "./documents.ts";
import { listedName, Sandbox, sandboxFailure, showSandboxScripts, textOf } from "./sandbox.ts";

/** The tools for files and commands under their usual names, carried out by the sandbox's MCP server. */

const listFiles = defineTool({
  ...listFilesHeader,
  async run({ path: given = "." }, { turn }) {
    const sandbox = Sandbox.of(turn);
    const name = sandbox.nameOf(given);
    const listing = textOf(await sandbox.require(SANDBOX_TOOLS.list, { path: name }));
    if (!listing) return { text: "(The folder is empty.)", shown: "empty directory" };
    // The lines carry sizes, which are cut off for display: in `src`, the line `a.txt  12 bytes`
    // becomes `src/a.txt`.
    const paths = listing.split("\n").map((line) => path.posix.join(name, listedName(line)));
    const shortened = await shortenResult(turn.session, listing, MAX_OUTPUT_LENGTH);
    return { text: shortened, shown: paths.join("\n") };
  },
});

/** Each copy is gone once it has been read, so what was read is noted of the file itself. */
function noteReadParts(session: Session, name: string, copy: string, bytes: Buffer) {
  // `filter` makes a list of its own, so the parts are still at hand after the copy is forgotten,
  // and noting new ones doesn't disturb the loop.
  const parts = session.shownParts.filter(({ file }) => file === copy);
  forgetFile(session, copy);
  const version = hash("sha256", bytes);
  for (const { part } of parts) noteShown(session, name, version, part);
  // `replaceDocument` looks for this digest under the file's own name. Left under the copy's name,
  // it would not let a document that was read be replaced.
  if (session.conversation.documents.has(copy)) noteDocument(session, name, version);
}

/** Reads a copy, so that documents and pictures are understood as they are on this computer. */
const readCopy = defineTool({
  ...readFileHeader,
  async run(input, context) {
    const sandbox = Sandbox.of(context.turn);
    const name = sandbox.nameOf(input.path);
    const content = await sandbox.read(name);
    const { outputFolder } = context.turn.session;
    // The ending is kept, so `a/report.docx` is copied to a random name ending in `.docx`. A name
    // without one gets none.
    const copyName = randomUUID() + (/\.\w{1,12}$/.exec(name)?.[0] ?? "");
    const copy = path.join(outputFolder, copyName);
    // Puts the file's name where a message has the copy's path, including the folders written
    // before it. The replacement is a function because a `$&` within a name would otherwise be
    // read as a pattern.
    const renamed = (message: string) => message.replace(new RegExp(`\\S*${copyName}`, "g"), () => name);
    try {
      await mkdir(outputFolder, { recursive: true, mode: 0o700 });
      await writeLocalFile(copy, content);
      const { text: read, images } = await readFile
        .prepare({ ...input, path: copy }, context.translate)
        .run(context);
      // Must come before the copy is removed, since `realpath` needs an existing file. The
      // resolved path matters because the parts are looked up by exact comparison.
      noteReadParts(context.turn.session, name, await realpath(copy), content);
      return { text: images ? renamed(read) : read, images };
    } catch (failure) {
      const { code, message } = toToolFailure(failure);
      throw new ToolFailure(code, renamed(message));
    } finally {
      // `force` keeps this quiet if the copy was never written, so the first failure is the one
      // that gets reported.
      await rm(copy, { force: true });
    }
  },
});

const writeFile = defineTool({
  ...writeFileHeader,
  async run({ path: given, content }, { turn, permits }) {
    const name = Sandbox.of(turn).nameOf(given);
    refuseDocument(name);
    const { partlyReadFiles } = turn.session;
    // Refuses only if the file was read in part and still holds something. If it is gone or empty
    // there is no rest to lose, and `readOld` gives no bytes.
    const check = async () => {
      if (partlyReadFiles.has(name) && (await Sandbox.of(turn).readOld(name)).length > 0)
        throw new ToolFailure(
          "TOOL_FILE_CHANGED",
          `You have read only a part of ${name}, and the rest would be lost. Read it to its end, change passages of it instead, or take another name.`,
        );
    };
    // Nobody is asked about what stays anyway.
    await check();
    await permits.require("change");
    // Checked once more within the turn for this file, because it may have been changed or partly
    // read while the user was deciding.
    await Sandbox.of(turn).revise(name, async () => {
      await check();
      return { content };
    });
    // A string is hashed as UTF-8, the form in which the sandbox stores it, so this digest equals
    // that of the bytes a later read returns.
    noteWritten(turn.session, name, hash("sha256", content));
    return { text: `${name} is written.`, shown: "", output: { previewPaths: [] } };
  },
});

const editFile = defineTool({
  ...editFileHeader,
  async run(input, { turn, permits, signal }) {
    const sandbox = Sandbox.of(turn);
    const name = sandbox.nameOf(input.path);
    await permits.require("change");
    let known: string | undefined;
    // Reading within `revise` makes the edit build on what the previous writer left. Read outside,
    // the content could be outdated and its writing would undo another agent's change.
    const outcome = await sandbox.revise(name, async () => {
      const bytes = await sandbox.read(name);
      // Leaves before `known` is set, so nothing is noted as written for these files below.
      if (isEditedInPlace(name))
        return editedDocument(bytes, { path: name, name, isOutside: true }, input, signal);
      const version = hash("sha256", bytes);
      // Set only if the bytes to be edited are those the agent knows. Otherwise the edit may still
      // go through, but the new version isn't noted as known, since it can hold passages the agent
      // hasn't seen.
      known = turn.session.knownFiles.get(name) === version ? version : undefined;
      // The sandbox stores what it is given as UTF-8.
      if (!isUtf8(bytes))
        throw new ToolFailure("TOOL_FILE_NOT_TEXT", `${name} is no UTF-8 text: editing would damage it.`);
      return replacePassage(bytes.toString(), input, name);
    });
    if (known !== undefined && isString(outcome.content))
      noteWritten(turn.session, name, hash("sha256", outcome.content), known);
    return { text: outcome.text, shown: "", output: { previewPaths: [] } };
  },
});

/** The script runs on this computer, where it reaches nothing but copies. */
const runScript = defineTool({
  ...runScriptHeader,
  async run(input, context) {
    const { turn, permits, translate } = context;
    const { knownFiles } = turn.session;
    const sandbox = Sandbox.of(turn);
    // The digests of the files as the script got them, by name. They show later whether a file to
    // be replaced is still the one the script worked from.
    const given = new Map<string, string>();
    const {
      printed,
      written: results,
      readResults,
    } = await runOnFiles(input, context, async (each) => {
      const name = sandbox.nameOf(each);
      const bytes = await sandbox.read(name);
      given.set(name, hash("sha256", bytes));
      return bytes;
    });
    const remarks: string[] = [];
    // The results are written one at a time. If the second is refused, the first stays written,
    // which is why the failures below carry the remarks gathered so far.
    for (const [each, content, revises] of results) {
      const name = sandbox.nameOf(each);
      const title = translate("write", { name });
      await permits.require("change", title, title, readResults);
      await sandbox.revise(name, async () => {
        const old = await sandbox.readOld(name);
        const version = hash("sha256", old);
        // An existing file may be replaced if its present bytes are those the script was given or
        // those the agent knows. If it was given version A and the file has become B meanwhile, B
        // must be known, or the result is refused.
        if (old.length > 0 && given.get(name) !== version && knownFiles.get(name) !== version)
          throw new ToolFailure(
            "TOOL_FILE_CHANGED",
            scriptReport(`${name} exists, and this script wasn't given it. Take another name.`, remarks),
          );
        // A changed copy has all that the file has.
        const isRevised = revises && (old.length === 0 || sandbox.nameOf(revises) === name);
        // A changed copy of `a.docx` skips the check if it goes back to `a.docx` or to a name that
        // holds nothing. Written over an existing `b.docx` it is checked, because it has nothing
        // of what that file holds.
        if (isOffice(name) && !isRevised)
          await checkDocument(turn, name, old).catch((failure: unknown) => {
            const { code, message } = toToolFailure(failure);
            throw new ToolFailure(code, scriptReport(message, remarks));
          });
        return { content };
      });
      const written = hash("sha256", content);
      noteWritten(turn.session, name, written);
      turn.session.record("files.made", { files: { [name]: written } });
      remarks.push(`${name} is written.${remarkOn(revises)}`);
    }
    return { text: scriptReport(printed, remarks), shown: printed, output: { previewPaths: [] } };
  },
});

const runCommand = defineTool({
  name: "run_command",
  kind: "execute",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Runs a shell command on the cloud computer, each time anew in the working folder, for less than two minutes. The user is asked first. It gets no input. In scripts, name files from the working folder.",
  fields: { command: text("The command.") },
  title: ({ command: name }, translate) => translate("run", { name }),
  async run({ command }, context) {
    // If looking around already answers the command, that result is returned before permission is
    // asked and nothing is executed.
    const seen = await lookAround(command, context, { list: listFiles, read: readCopy });
    if (seen) return seen;
    const { turn, permits } = context;
    const recipes = await keptRecipes(turn.session);
    const { paths, runsMore, isHanded } = namedScripts(command, [...recipes.keys()], ".", false);
    const scripts = await showSandboxScripts(context, paths, recipes);
    // Only the sandbox itself could say for which files a wildcard stands.
    const hasMore = runsMore || isHanded || paths.some((each) => /[*?[]/.test(each));
    // A sandbox may be no more than a folder on somebody's computer.
    const { reach, reachesOthers } = judgeCommand({ command }, scripts.files);
    const facts = hasMore ? () => ({ runsMore: true }) : undefined;
    await permits.require("command", undefined, undefined, facts, hasMore ? undefined : reach);
    if (reachesOthers) forgetCommands(turn.session);
    // The answer may take a while. The scripts are read again and their digests compared, so that
    // a script changed since it was shown stops the command here.
    await scripts.check();
    const sandbox = Sandbox.of(turn);
    // `call` is used instead of `require`, because a command that merely ends badly also comes
    // back as an error, and its output has to reach the agent.
    const result = await sandbox.call(SANDBOX_TOOLS.execute, { cmd: command });
    const exitCode = valueAt(result, "structuredContent", "exitCode");
    // An error without any exit code means that the sandbox itself failed. With code 2 the run
    // goes on to report `(It ended with 2.)` and the status `failed`, while a code that is there
    // but no number counts as ended by a signal and `stopped`.
    if (result.isError === true && exitCode === undefined) throw sandboxFailure(textOf(result));
    const changed = valueAt(result, "structuredContent", "changedFiles");
    for (const name of isTextList(changed) ? changed : []) {
      sandbox.changed.add(name);
      // What was in it before can't be known any more, so all of it counts as new.
      await keepRecipe(turn.session, name, async () => "");
    }
    const ending =
      result.isError === true && `(It ended with ${typeof exitCode === "number" ? exitCode : "a signal"}.)`;
    const outcome =
      typeof exitCode === "number"
        ? { status: exitCode === 0 ? "completed" : "failed", exitCode }
        : { status: "stopped" };
    return {
      text: [textOf(result), ending].filter(Boolean).join("\n") || "(No output.)",
      resources: {
        processes: [{ op: "upsert", id: randomUUID(), commandSummary: singleLine(command), ...outcome }],
      },
    };
  },
});

const mediaTools = generationTools(async (generation, context) => {
  const sandbox = Sandbox.of(context.turn);
  const wanted = sandbox.nameOf(generation.path);
  // Asked before anything is generated, so a refusal costs no generation.
  await context.permits.require("change");
  const media = await makeMedia(context, generation);
  const listing = await sandbox.call(SANDBOX_TOOLS.list, { path: path.posix.dirname(wanted) });
  // The line break put in front lets the first line match too, and the two spaces mark the name's
  // end. So `a.png` is found in `a.png  5 bytes`, but not in `ba.png  5 bytes` or `a.png.bak  5
  // bytes`.
  const isTaken = (name: string) => `\n${textOf(listing)}`.includes(`\n${path.posix.basename(name)}  `);
  let name = mediaName(wanted, 1, media.extension);
  // Counts up from 2 until the listing has no such name, so existing files are kept. The listing
  // was fetched once, after the media was made.
  for (let copy = 2; isTaken(name); copy += 1) name = mediaName(wanted, copy, media.extension);
  await sandbox.upload(name, media.path);
  // `upload` doesn't note the change as `revise` does, so it is done here.
  sandbox.changed.add(name);
  return { text: savedText(generation, name), shown: "", output: { previewPaths: [] } };
});

/**
 * The attachments are uploaded before the tools are handed out, so commands and reads find them in
 * place. If an upload fails, the failure is passed on and no tools are returned. Printing,
 * delivery and media tools are offered only where the computer or the session supports them.
 */
export async function sandboxTools(turn: Turn): Promise<Tool[]> {
  await Sandbox.of(turn).uploadAttachments();
  const { session } = turn;
  return [
    listFiles,
    readCopy,
    writeFile,
    editFile,
    writeDocument,
    ...(canPrint() ? [exportPdf] : []),
    runScript,
    runCommand,
    ...(session.hasCapability("cloudAttachmentDelivery") ? [deliverFiles] : []),
    ...(session.hasCapability("mediaTools") ? mediaTools : []),
  ];
}
