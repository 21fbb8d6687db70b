import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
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

export type ConversationIds = Pick<StoredWorkbenchSession, "id" | "agenticSessionId">;

const BINDING_SUFFIX = ".workbench-binding.json";

export const bindingOf = (log: string): string => `${log}${BINDING_SUFFIX}`;

const bindingText = (session: ConversationIds, owner: WorkbenchOwnerScope): string =>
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

/** The conversation's current log, and those that a rebuild or another working directory left behind. */
export function logsOfConversation(
  sessions: string,
  session: ConversationIds,
  owner: WorkbenchOwnerScope,
): string[] {
  if (!regularDirectory(sessions)) return [];
  const binding = bindingText(session, owner);
  const buckets = readdirSync(sessions, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return buckets.flatMap((bucket) => {
    const folder = path.join(sessions, bucket.name);
    const names = readdirSync(folder);
    const bound = names
      .filter(
        (name) => name.endsWith(BINDING_SUFFIX) && readFileSync(path.join(folder, name), "utf8") === binding,
      )
      .map((name) => name.slice(0, -BINDING_SUFFIX.length));
    // A log is bound only when its conversation is resumed.
    const current = session.agenticSessionId && `${session.agenticSessionId}.jsonl`;
    const isUnbound = current && names.includes(current) && !names.includes(bindingOf(current));
    return (isUnbound ? [...bound, current] : bound).map((name) => path.join(folder, name));
  });
}
