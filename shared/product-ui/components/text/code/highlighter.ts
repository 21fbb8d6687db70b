/*
 * Passes highlighting requests to one shared worker and matches its answers to their callers by a
 * running id. Where workers don't exist, callers get undefined and the code stays plain.
 */
import type { HighlightRequest, HighlightResponse } from "./protocol.ts";

/** Grammars take hundreds of milliseconds to compile, so they run in a worker that starts on first use. */

let worker: Worker | undefined;
let nextId = 0;
const pending = new Map<number, (lines: HighlightResponse["lines"]) => void>();

function startWorker(): Worker {
  const started = new Worker(new URL("./highlight.worker.ts", import.meta.url), { type: "module" });
  started.addEventListener("message", ({ data }: MessageEvent<HighlightResponse>) => {
    pending.get(data.id)?.(data.lines);
    pending.delete(data.id);
  });
  return started;
}

export function highlightChunk(request: Omit<HighlightRequest, "id">): Promise<HighlightResponse["lines"]> {
  if (typeof Worker === "undefined") return Promise.resolve(undefined);
  const id = (nextId += 1);
  (worker ??= startWorker()).postMessage({ ...request, id });
  // Registering after posting is early enough: an answer arrives as a later event.
  return new Promise((resolve) => pending.set(id, resolve));
}

export const releaseBlock = (blockId: string): void => worker?.postMessage({ release: blockId });
