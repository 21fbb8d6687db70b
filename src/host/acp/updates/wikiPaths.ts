import { relativeFilePath } from "@corvane/client-sdk/paths.ts";
import { hasControlCharacter } from "@corvane/client-sdk/values.ts";
import { refuse } from "../readers.ts";

const INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_PATH_INVALID";

/** A folder of the personal wiki; without a name it is the whole wiki. */
export function readPersonalWikiParentPath(value: unknown): string {
  if (value === "") return value;
  // A colon leads to another drive, or into a hidden part of a file.
  const isPath = typeof value === "string" && value.length <= 2048 && !value.includes(":");
  if (!isPath || hasControlCharacter(value)) return refuse(INVALID);
  return relativeFilePath(value) ?? refuse(INVALID);
}
