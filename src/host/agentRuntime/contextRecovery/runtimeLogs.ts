import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { createFile } from "../../files/durable.ts";
import { publishFile, recoveryRequired, regularDirectory, regularFile } from "./privateFiles.ts";

export function normalDirectory(directory: string): string {
  const normal = path.resolve(directory);
  return process.platform === "win32" ? normal.toLowerCase() : normal;
}

/** Where the agent runtime keeps the log of a session in a working directory. */
export function runtimePath(sessions: string, directory: string, id: string): string {
  const bucket = sha256Bytes(normalDirectory(directory)).slice(0, 24);
  return path.join(sessions, bucket, `${id}.jsonl`);
}

/** Beside a log lie the files that its session has put out. */
export const outputsOf = (log: string, id: string): string => path.join(path.dirname(log), "outputs", id);

/** The log of that session in a folder or right below it. Two would leave open which is the true one. */
export function findSession(sessions: string, id: string): string | undefined {
  if (!regularDirectory(sessions)) return undefined;
  const buckets = readdirSync(sessions, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  const [log, ...others] = ["", ...buckets.map(({ name }) => name)]
    .map((bucket) => path.join(sessions, bucket, `${id}.jsonl`))
    .filter(regularFile);
  if (others.length) throw recoveryRequired();
  return log;
}

const bindingOf = (log: string): string => `${log}.workbench-binding.json`;

const bindingText = (session: StoredWorkbenchSession, owner: WorkbenchOwnerScope): string =>
  JSON.stringify({ version: 1, workbenchSessionId: session.id, ownerKey: workbenchOwnerKey(owner) });

/** A log that belongs to another conversation or owner is never taken over. */
export function verifyBinding(
  log: string,
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
): void {
  const file = bindingOf(log);
  if (regularFile(file) && readFileSync(file, "utf8") !== bindingText(session, owner)) {
    throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  }
}

export function bindRuntime(log: string, session: StoredWorkbenchSession, owner: WorkbenchOwnerScope): void {
  const text = Buffer.from(bindingText(session, owner));
  publishFile(bindingOf(log), (file) => createFile(file, text));
  verifyBinding(log, session, owner);
}
