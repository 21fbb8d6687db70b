import { createStore } from "@corvane/product-ui/data/store.ts";

interface RunningRecording {
  readonly stop: (() => Promise<unknown>) | undefined;
}

/** The window's one recording, for what has to know of it without loading the recorder. */
export const runningRecording = createStore<RunningRecording>({ stop: undefined });
