/*
 * Runs the installed capture program for one page and passes its progress on to the host. The
 * request goes to the program's standard input as JSON, and its events come back as one JSON value
 * per line. `run` returns the result without the document, which it leaves in a variable for
 * `take`, so `take` has to come after it. `stop` may come at any time, and as its flag is never
 * cleared, no later run in the same thread can succeed.
 */
import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import {
  isRecord,
  isString,
  parseJson,
  textOf,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { startGuardedChild, NOT_STARTED } from "../../processes/guardedChild.ts";
import { killLeftovers, signalProcessTree } from "../../processes/stopTree.ts";
import { notifyHost, serveCalls, transferred } from "../../threads/calls.ts";
import { programEnvironment, type InstalledCaptureComponent } from "./program.ts";

/**
 * Counted in characters, and only for a line that hasn't ended yet.
 */
const MAX_LINE_LENGTH = 280 * 1024 * 1024;
/**
 * Any other code could carry arbitrary text of the program, such as a path, so `run` replaces it
 * with sourceUnavailable.
 */
const isAdmittedCode = textOf(/^(?:robotsDenied|invalidInput|source[A-Za-z]+)$/);

let child: ChildProcess | undefined;
let stopped = false;
let document: Uint8Array<ArrayBuffer> | undefined;

function stop(): void {
  stopped = true;
  if (child) signalProcessTree(child, "SIGKILL");
}

/** Only the canonical form, so that one document has one text. */
function decode(text: unknown): Uint8Array<ArrayBuffer> {
  // Buffer.from tolerates missing padding and foreign characters, so the bytes are encoded again
  // and compared: "QQ" gives one byte, which encodes to "QQ==", and is refused.
  const bytes = isString(text) ? Buffer.from(text, "base64") : undefined;
  if (!bytes || bytes.toString("base64") !== text) throw new Error("sourceComponentInvalid");
  return new Uint8Array(bytes);
}

/** Gives the program's result without the document, which `take` gives. */
async function run(program: InstalledCaptureComponent, url: string): Promise<ValueRecord> {
  const started = startGuardedChild(program.node, [program.entry], programEnvironment(program));
  child = started;
  // A stop that came before the start found no child to kill, so it is made up for here.
  if (stopped) stop();
  // Listened for from the start, since the event could otherwise pass while the output is still
  // being read.
  const ended = once(started, "close") as Promise<[number | null]>;
  // A program that exits without reading its input causes a write error here, which would be
  // uncaught; its exit code tells enough.
  started.stdin.on("error", () => undefined).end(JSON.stringify({ protocol: 1, url }));
  // Output that nobody reads would fill the pipe and block the program.
  started.stderr.resume();
  const lines = new LineSplitter();
  let result: ValueRecord | undefined;
  const take = (line: string) => {
    const event = parseJson(line);
    if (!isRecord(event)) throw new Error("sourceComponentInvalid");
    if (event.event === "progress" && isString(event.stage)) notifyHost(event.stage);
    if (event.event === "result") result = event;
    if (event.event === "error")
      throw new Error(isAdmittedCode(event.code) ? event.code : "sourceUnavailable");
  };
  try {
    let waiting = 0;
    for await (const text of started.stdout.setEncoding("utf8") as AsyncIterable<string>) {
      lines.append(text);
      waiting += text.length;
      for (let line = lines.next(); line !== undefined; line = lines.next()) {
        waiting = 0;
        take(line);
      }
      if (waiting > MAX_LINE_LENGTH) stop();
    }
    // The last line may come without a line break.
    if (lines.rest.trim()) take(lines.rest);
    const [exitCode] = await ended;
    // Checked first, because a killed program also has no regular exit code and would pass for a
    // failed one.
    if (stopped) throw new Error("sourceCancelled");
    if (NOT_STARTED.includes(exitCode)) throw new Error("sourceComponentUnavailable");
    if (exitCode !== 0 || !result) throw new Error("sourceUnavailable");
    const { event: _event, bytes, ...about } = result;
    document = decode(bytes);
    return about;
  } catch (failure) {
    if (stopped) throw new Error("sourceCancelled", { cause: failure });
    throw failure;
  } finally {
    // Needed after a success too, since processes that the program started may outlive it.
    signalProcessTree(started, "SIGKILL");
    killLeftovers(started);
  }
}

const operations = { run, stop, take: () => transferred(document) };

export type ProgramOperations = typeof operations;

serveCalls(operations);
