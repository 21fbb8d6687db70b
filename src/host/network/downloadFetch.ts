/*
 * Fetches as usual, but counts the bytes of a large body as they pass and runs a minor collection
 * after about every 2 MiB.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Fetch } from "./proxiedFetch.ts";

const COLLECT_EVERY_BYTES = 2 * 1024 * 1024;

let collect: NodeJS.GCFunction | undefined;

function collectYoungGarbage(): void {
  if (!collect) {
    // V8 puts `gc` only into contexts created while the flag is on. The function keeps working
    // after the flag is off.
    setFlagsFromString("--expose-gc");
    collect = runInNewContext("gc") as NodeJS.GCFunction;
    setFlagsFromString("--no-expose-gc");
  }
  collect({ type: "minor" });
}

/** Keeps memory flat while a large body streams: by itself, V8 lets some 60 MB of spent chunks pile up. */
export const downloadFetch: Fetch = async (input, init) => {
  const response = await fetch(input, init);
  // Written as a negation so that an unreadable length, which gives NaN, also returns the response
  // untouched.
  if (!response.body || !(Number(response.headers.get("Content-Length")) > COLLECT_EVERY_BYTES))
    return response;
  let uncollected = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      uncollected += chunk.length;
      controller.enqueue(chunk);
      if (uncollected < COLLECT_EVERY_BYTES) return;
      uncollected = 0;
      collectYoungGarbage();
    },
  });
  return new Response(response.body.pipeThrough(counter), response);
};
