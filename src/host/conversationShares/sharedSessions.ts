import { existsSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { SharedSessions } from "../../main/conversationShares/service.ts";
import { createFileAtomically, writeFileAtomically } from "../files/atomicWrite.ts";

/** No session's file has this name, since theirs are encoded. */
const SINCE_FILE = "@since";

async function startRecording(file: string): Promise<number> {
  const now = Date.now();
  if (!existsSync(file)) await createFileAtomically(file, String(now));
  return Number(await readFile(file, "utf8"));
}

/** The records of a member's conversations. Those of earlier releases are empty files, and name nobody. */
export async function sharedSessionsOf(
  folder: string,
  owner: WorkbenchOwnerScope,
): Promise<readonly string[]> {
  const theirs: string[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const file = path.join(folder, name);
    if ((await readFile(file, "utf8").catch(() => "")) === workbenchOwnerKey(owner)) theirs.push(file);
  }
  return theirs;
}

/**
 * A file for each session, with its owner. Those from before there was this record may have been shared unnoticed.
 */
export function openSharedSessions(folder: string): SharedSessions & {
  /** For a conversation that is deleted, after its links. */
  readonly forget: (sessionId: string) => Promise<void>;
} {
  const fileOf = (sessionId: string) => path.join(folder, encodeURIComponent(sessionId));
  const recordedSince = startRecording(path.join(folder, SINCE_FILE)).catch(() => Infinity);
  return {
    add: (sessionId, owner) => writeFileAtomically(fileOf(sessionId), workbenchOwnerKey(owner)),
    forget: (sessionId) => rm(fileOf(sessionId), { force: true }),
    mayInclude: async ({ id, createdAt }) => !(createdAt >= (await recordedSince)) || existsSync(fileOf(id)),
  };
}
