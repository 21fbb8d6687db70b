/*
 * Makes the payload readers that hold a runtime's visibility and deletion mode to fixed choices.
 */
import { choiceReader } from "../ipc/payload.ts";

export const readRuntimeVisibility = choiceReader("visibility", ["PRIVATE", "WORKSPACE"]);

export const readRuntimeDeletionMode = choiceReader("mode", [
  "REFUSE_REFERENCES",
  "ARCHIVE_REFERENCES",
  "DELETE_REFERENCES",
]);
