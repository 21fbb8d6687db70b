import { stat } from "node:fs/promises";
import path from "node:path";
import { Worker } from "node:worker_threads";
import { choice, flag, optional, text } from "../input.ts";
import { authorizePath, homeFolder } from "./places.ts";
import { isPrivate } from "./privateFiles.ts";
import type { SearchMessage, SearchOrder } from "./search.thread.ts";
import { unsearchedNote } from "./unsearched.ts";
import { defineTool, fileFailure, ToolFailure, type ToolContext } from "../tool.ts";

const MAX_MATCHES = 200;
const SEARCH_TIMEOUT_MS = 30_000;
const MAX_HEAP_MEGABYTES = 1024;

/** The thread's module is next to this file, in the sources and in the build. */
const THREAD = new URL(`./search.thread${path.extname(new URL(import.meta.url).pathname)}`, import.meta.url);

function search(order: SearchOrder, signal: AbortSignal): Promise<string[] | undefined> {
  signal.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<string[] | undefined>();
  const found: string[] = [];
  let documents: Set<string> | undefined;
  const worker = new Worker(THREAD, {
    workerData: order,
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES },
    // The agent runtime's own output carries its protocol.
    stdout: true,
  });
  const stop = () => void worker.terminate();
  const finish = (remark: string) => {
    found.push(remark);
    stop();
  };
  const timer = setTimeout(
    finish,
    SEARCH_TIMEOUT_MS,
    "(The search took too long. Search in a smaller folder.)",
  );
  signal.addEventListener("abort", stop, { once: true });
  worker.on("message", (message: SearchMessage) => {
    if (typeof message !== "string") {
      if ("isIncomplete" in message) {
        resolve(undefined);
        stop();
      } else if ("documents" in message) documents = new Set(message.documents);
      else documents?.delete(message.searched);
    } else if (found.length < MAX_MATCHES) found.push(message);
    else if (found.length === MAX_MATCHES) {
      documents = undefined;
      finish("(There is more. Search for something rarer.)");
    }
  });
  worker.on("error", ({ message }) => {
    // A document that takes too much memory costs only those after it.
    if (!documents) reject(new ToolFailure("TOOL_FAILED", message));
  });
  worker.on("exit", () => {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
    resolve([...found, ...unsearchedNote(documents ?? new Set())]);
  });
  return promise;
}

interface Search {
  readonly query: string;
  readonly inNames: boolean;
  readonly isPattern: boolean;
  readonly path: string;
  readonly files?: string | undefined;
  readonly isCased?: boolean;
}

/** Nothing if an exact search, which finds what a command would, may not look everywhere. */
export async function searchPlace(
  context: ToolContext,
  { path: given, files, isCased = false, ...wanted }: Search,
  isExact: boolean,
): Promise<string[] | undefined> {
  const place = await authorizePath(context, given, "read", "search");
  await stat(place.path).catch((failure: unknown) => {
    throw fileFailure(place.name, failure);
  });
  const root = place.isOutside ? place.path : (await authorizePath(context, ".", "read", "search")).path;
  const home = await homeFolder();
  const order: SearchOrder = {
    ...wanted,
    root,
    start: place.path,
    files,
    isCased,
    isExact,
    locale: context.turn.locale,
    home: isPrivate(home, place.path) ? undefined : home,
  };
  const found = await search(order, context.signal);
  context.signal.throwIfAborted();
  return found;
}

export const searchFiles = defineTool({
  name: "search_files",
  kind: "search",
  isReadOnly: true,
  description:
    "Searches all files below a folder, documents too, by what is in them or by their names. Found lines come as they stand there, after the file's name and their number. Capital letters don't matter. Folders of others' files, such as .git and node_modules, and what programs keep in the home folder are only searched when they are named.",
  fields: {
    query: text('The text to find, or a regular expression. For names also as in "*.csv".'),
    in: optional(choice(["contents", "names"], "Where to look; in the contents unless given.")),
    pattern: optional(flag("Whether the query is a regular expression.")),
    path: optional(text("The folder or file to search, from the working folder.")),
    files: optional(text('Only files whose names fit, as in "*.ts" or "docs/**/*.md".')),
  },
  title: ({ query: name }, translate) => translate("search", { name }),
  async run({ query, in: where, pattern = false, path: given = ".", files }, context) {
    const wanted = { query, inNames: where === "names", isPattern: pattern, path: given, files };
    const found = await searchPlace(context, wanted, false);
    return { text: found?.join("\n") || "(Nothing is found.)" };
  },
});
