import path from "node:path";
import { Worker } from "node:worker_threads";
import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import type { Turn } from "../../sessions/turn.ts";
import { ToolFailure, type ToolContext } from "../tool.ts";
import type { NamedDocument, SearchMessage, SearchOrder } from "./search.thread.ts";
import { IN_MAILS, SCANS, UNSEARCHED, unsearchedNote } from "./unsearched.ts";

export const SEARCH_TIMEOUT_MS = 30_000;
const MAX_HEAP_MEGABYTES = 1024;

/** The thread's module is next to this file, in the sources and in the build. */
const THREAD = new URL(`./search.thread${path.extname(new URL(import.meta.url).pathname)}`, import.meta.url);

export interface Found {
  readonly lines: readonly string[];
  /** What is missing, and why. */
  readonly remarks: readonly string[];
  /** The documents that it hadn't come to when its time was up. */
  readonly left: readonly NamedDocument[];
}

/** Nothing if an exact search can't find all. */
function search(order: SearchOrder, signal: AbortSignal): Promise<Found | undefined> {
  signal.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<Found | undefined>();
  const lines: string[] = [];
  const remarks: string[] = [];
  let missing = 0;
  let documents: readonly NamedDocument[] | undefined;
  let reached = 0;
  const gaps = new Map([SCANS, IN_MAILS, UNSEARCHED].map((gap) => [gap, new Set<string>()]));
  let hasFailed = false;
  const worker = new Worker(THREAD, {
    workerData: order,
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES },
    // The agent runtime's own output carries its protocol.
    stdout: true,
  });
  const stop = () => void worker.terminate();
  const giveUp = () => {
    resolve(undefined);
    stop();
  };
  const timer = setTimeout(() => {
    // No command finds anything in documents.
    if (order.isExact && !documents) return giveUp();
    if (!documents)
      remarks.push("(The search took too long, so there may be more. Search in a smaller folder.)");
    stop();
  }, SEARCH_TIMEOUT_MS);
  signal.addEventListener("abort", stop, { once: true });
  worker.on("message", (message: SearchMessage) => {
    if ("found" in message) {
      for (const line of message.found) lines.push(line);
      missing += message.missing;
    } else if ("remark" in message) remarks.push(message.remark);
    else if ("isIncomplete" in message) giveUp();
    else if ("documents" in message) documents = message.documents;
    else {
      reached += 1;
      if (message.gap !== undefined) gaps.get(message.gap)?.add(message.reached);
    }
  });
  worker.on("error", ({ message }) => {
    hasFailed = true;
    if (!documents) reject(new ToolFailure("TOOL_FAILED", message));
  });
  /** A document that takes all the memory, or all the time of a search, is left out: it would cost all others. */
  const findLeft = (): readonly NamedDocument[] => {
    const left = documents?.slice(reached) ?? [];
    const [current] = left;
    const isTooMuch = hasFailed || (order.documents !== undefined && reached === 0);
    if (!current || !isTooMuch) return left;
    gaps.get(UNSEARCHED)?.add(current[0]);
    return left.slice(1);
  };
  worker.on("exit", () => {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
    const left = findLeft();
    if (missing > 0)
      remarks.push(`(${partNote(lines.length, lines.length + missing, "lines", { locale: "en-US" })})`);
    remarks.push(...[...gaps].flatMap(([gap, names]) => unsearchedNote(names, gap)));
    resolve({ lines, remarks, left });
  });
  return promise;
}

const GOES_ON = "(This goes on where the last such search had ended, and leaves out what that has found.)";

const leftNote = (count: number): string =>
  `(${count} documents are still to be searched, those changed last first. Make the same search again to go on with them.)`;

/** For each answer, by search: in a later one, the same question is to find everything again. */
const unfinished = new WeakMap<Turn, Map<string, readonly NamedDocument[]>>();

/** Goes on where the answer's last search for the same had ended, if that had no time for all documents. */
export async function runSearch(
  order: SearchOrder,
  { turn, signal }: ToolContext,
): Promise<Found | undefined> {
  const searches = unfinished.get(turn) ?? new Map<string, readonly NamedDocument[]>();
  unfinished.set(turn, searches);
  const key = JSON.stringify(order);
  const documents = searches.get(key);
  searches.delete(key);
  const found = await search({ ...order, documents }, signal);
  if (!found) return undefined;
  const { left, remarks } = found;
  if (left.length > 0) searches.set(key, left);
  const notes = [...(documents ? [GOES_ON] : []), ...(left.length > 0 ? [leftNote(left.length)] : [])];
  return { ...found, remarks: [...notes, ...remarks] };
}
