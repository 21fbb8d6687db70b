/*
 * Picks the tools that an agent is offered in a run mode, starting from one fixed list that one
 * mode narrows and another extends.
 */
import type { RunMode } from "../protocol/capabilities.ts";
import { askUser } from "./askUser.ts";
import { deleteFile } from "./deleteFile.ts";
import { editFile } from "./editFile.ts";
import { finishGoal } from "./finishGoal.ts";
import { listFolder } from "./listFolder.ts";
import { readFile } from "./readFile.ts";
import { runCommand } from "./runCommand.ts";
import { searchFiles } from "./searchFiles.ts";
import { searchHistory } from "./searchHistory.ts";
import type { Tool } from "./tool.ts";
import { updatePlan } from "./updatePlan.ts";
import { writeFile } from "./writeFile.ts";

const tools = [
  listFolder,
  readFile,
  searchFiles,
  writeFile,
  editFile,
  deleteFile,
  runCommand,
  updatePlan,
  askUser,
  searchHistory,
];

/** What the agent has at hand. A plan is made without changing anything. */
export function toolsFor(mode: RunMode): readonly Tool[] {
  if (mode === "PLAN") return tools.filter(({ isReading }) => isReading);
  // finishGoal is in no other mode's list. The spread makes a new array, as the remaining modes
  // get the shared one itself and must not find it there.
  return mode === "GOAL" ? [...tools, finishGoal] : tools;
}
