/*
 * Copies a skill out of the sandbox into a temporary folder below the session's own, lets the
 * callback install it from there, and removes the copy whether that succeeds or fails. The entries
 * are copied one after another and share two running totals.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { SANDBOX_TOOLS } from "@corvane/client-sdk/cloud/sandbox.ts";
import { SKILL_UPLOAD_MAX_BUNDLE_BYTES } from "@corvane/client-sdk/skills/files.ts";
import type { Turn } from "../sessions/turn.ts";
import { isWithin } from "../tools/files/paths.ts";
import { ToolFailure } from "../tools/tool.ts";
import { listedName, Sandbox, sandboxFailure, textOf } from "./sandbox.ts";

const MAX_ENTRIES = 1000;

/** The host installs skills only from the session's local folder, so a temporary copy is put there. */
export async function withLocalSkillCopy<Result>(
  turn: Turn,
  source: string,
  install: (copy: string) => Promise<Result>,
): Promise<Result> {
  const sandbox = Sandbox.of(turn);
  const name = sandbox.nameOf(source.trim());
  const temporary = await mkdtemp(path.join(turn.session.cwd, ".skill-"));
  let [entries, bytes] = [0, 0];

  async function copy(from: string, to: string, isFolder: boolean): Promise<void> {
    // A child's name comes from the sandbox's listing, and one like `../../x` would lead out of
    // the temporary folder once joined.
    if (!isWithin(temporary, to)) throw sandboxFailure("SANDBOX_PATH_INVALID");
    // The top folder counts too: with 999 files in it the count is 1000 and passes, and one more
    // is refused.
    if (++entries > MAX_ENTRIES || bytes > SKILL_UPLOAD_MAX_BUNDLE_BYTES)
      throw new ToolFailure("TOOL_FILE_TOO_LARGE", `${name} holds too much for a skill.`);
    if (!isFolder) {
      const content = await sandbox.read(from);
      bytes += content.length;
      return writeFile(to, content);
    }
    await mkdir(to);
    const listing = textOf(await sandbox.require(SANDBOX_TOOLS.list, { path: from }));
    for (const child of listing.split("\n").filter(Boolean).map(listedName))
      await copy(path.posix.join(from, child), path.join(to, child), child.endsWith("/"));
  }

  try {
    // For `.` the joined path would be the temporary folder itself, where `mkdir` fails because it
    // exists.
    const target = path.join(temporary, name === "." ? "skill" : path.posix.basename(name));
    await copy(name, target, !/\.(?:zip|md)$/i.test(name));
    // Without `await`, the copy would be removed while the installation still runs.
    return await install(path.relative(turn.session.cwd, target));
  } finally {
    await rm(temporary, { recursive: true, force: true });
  }
}
