import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { SharedSessions } from "../../main/conversationShares/service.ts";
import { createFileAtomically, writeFileAtomically } from "../files/atomicWrite.ts";

/** No session's file has this name, since theirs are encoded. */
const SINCE_FILE = "@since";

async function startRecording(file: string): Promise<number> {
  const now = Date.now();
  if (!existsSync(file)) await createFileAtomically(file, String(now));
  return Number(await readFile(file, "utf8"));
}

/** An empty file for each session. Those from before there was this record may have been shared unnoticed. */
export function openSharedSessions(folder: string): SharedSessions {
  const fileOf = (sessionId: string) => path.join(folder, encodeURIComponent(sessionId));
  const recordedSince = startRecording(path.join(folder, SINCE_FILE)).catch(() => Infinity);
  return {
    add: (sessionId) => writeFileAtomically(fileOf(sessionId), ""),
    mayInclude: async ({ id, createdAt }) => !(createdAt >= (await recordedSince)) || existsSync(fileOf(id)),
  };
}
