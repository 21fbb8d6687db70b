import { realpath } from "node:fs/promises";
import type { Turn } from "../sessions/turn.ts";
import { forgetCommands } from "../tools/commands/sameCommand.ts";
import { isWithin } from "../tools/files/paths.ts";
import { ATTACHMENTS } from "../tools/files/places.ts";
import type { Tool } from "../tools/tool.ts";

/** Their results hold what is in the working folder, and what the agent itself makes. Any other may bring what others have written. */
const OWN_WORK: readonly string[] = [
  "call_tool",
  "copy_file",
  "delete_file",
  "edit_file",
  "export_pdf",
  "find_tools",
  "finish",
  "list_files",
  "look_at_command",
  "read_file",
  "request_user_input",
  "run_command",
  "run_graph",
  "run_script",
  "search_files",
  "update_plan",
  "view_pages",
  "write_document",
  "write_file",
];

const MAIL = /\.(?:eml|mbox|mht(?:ml)?|msg)$/i;

/** Call with the end of each tool, while the turn still knows what it was allowed to read. */
export async function noteOthersTexts(
  { session, places }: Turn,
  { name }: Pick<Tool, "name">,
): Promise<void> {
  const root = await realpath(session.cwd).catch(() => session.cwd);
  const isOthers = (file: string) => !isWithin(root, file) || ATTACHMENTS.test(file) || MAIL.test(file);
  if (!OWN_WORK.includes(name) || [...places].some(isOthers)) forgetCommands(session);
}
