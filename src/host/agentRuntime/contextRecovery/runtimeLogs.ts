import { createHash } from "node:crypto";
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/sessionScope.ts";
import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
import { publishFile, recoveryRequired, regularDirectory, regularFile } from "./privateFiles.ts";

export function normalDirectory(directory: string, platform: NodeJS.Platform = process.platform): string {
  return platform === "win32" ? path.win32.resolve(directory).toLowerCase() : path.resolve(directory);
}

/** Where the agent runtime keeps the log of a session in a working directory. */
export function runtimePath(sessions: string, directory: string, id: string): string {
  const bucket = createHash("sha256").update(normalDirectory(directory)).digest("hex").slice(0, 24);
  return path.join(sessions, bucket, `${id}.jsonl`);
}

/** Beside a log lie the files that its session has put out. */
export const outputsOf = (log: string, id: string): string => path.join(path.dirname(log), "outputs", id);

/** The log of that session in a folder or right below it. Two would leave open which is the true one. */
export async function findSession(sessions: string, id: string): Promise<string | undefined> {
  if (!(await regularDirectory(sessions))) return undefined;
  const buckets = (await readdir(sessions, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  const candidates = ["", ...buckets.map(({ name }) => name)].map((bucket) =>
    path.join(sessions, bucket, `${id}.jsonl`),
  );
  const found = await Promise.all(candidates.map(regularFile));
  const [log, ...others] = candidates.filter((_, index) => found[index]);
  if (others.length) throw recoveryRequired();
  return log;
}

const bindingOf = (log: string): string => `${log}.workbench-binding.json`;

const bindingText = (session: StoredWorkbenchSession, owner: WorkbenchOwnerScope): string =>
  JSON.stringify({ version: 1, workbenchSessionId: session.id, ownerKey: workbenchOwnerKey(owner) });

/** A log that belongs to another conversation or owner is never taken over. */
export async function verifyBinding(
  log: string,
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
): Promise<void> {
  const file = bindingOf(log);
  if (!(await regularFile(file))) return;
  if ((await readFile(file, "utf8")) !== bindingText(session, owner)) {
    throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  }
}

export async function bindRuntime(
  log: string,
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
): Promise<void> {
  const text = bindingText(session, owner);
  await publishFile(bindingOf(log), (file) => writeFile(file, text, { flag: "wx", mode: 0o600 }));
  await verifyBinding(log, session, owner);
}
