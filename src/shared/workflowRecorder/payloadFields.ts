/*
 * Builds the reader of `phase`, which is given five permitted words.
 */
import { choiceReader } from "../ipc/payload.ts";

export const readWorkflowRecorderControlPhase = choiceReader("phase", [
  "recording",
  "paused",
  "stopping",
  "completed",
  "failed",
]);
