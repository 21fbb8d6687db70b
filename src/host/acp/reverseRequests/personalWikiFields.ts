import { relativeFilePath } from "@corvane/client-sdk/files/paths.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { isFileName } from "../../files/fileNames.ts";
import { readProtocolString, refuse } from "../readers.ts";

/** What an agent may put into the personal wiki, and where. */

const PATH_INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_PATH_INVALID";
const IMPORT_INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_IMPORT_INVALID";
const MAXIMUM_BODY = 2_000_000;

/** A folder of the wiki; without a name it is the whole wiki. */
export function readPersonalWikiParentPath(value: unknown): string {
  if (value === "") return value;
  // A colon leads to another drive, or into a hidden part of a file.
  const isPath = typeof value === "string" && value.length <= 2048 && !value.includes(":");
  if (!isPath || hasControlCharacter(value)) return refuse(PATH_INVALID);
  return relativeFilePath(value, process.platform) ?? refuse(PATH_INVALID);
}

/** A note's text, which may be empty. Its line ends become the same everywhere. */
export function readPersonalWikiBody(value: unknown): string {
  // oxlint-disable-next-line no-control-regex
  const isBody = typeof value === "string" && value.length <= MAXIMUM_BODY && !/[\0\v\f\u007f]/.test(value);
  return isBody ? value.replace(/\r\n?/g, "\n") : refuse("WORKBENCH_ACP_PERSONAL_WIKI_WRITE_INVALID");
}

export function readPersonalWikiFileName(value: unknown): string {
  const name = readProtocolString(value, 255, IMPORT_INVALID).trim();
  return name !== "" && isFileName(name) ? name : refuse(IMPORT_INVALID);
}
