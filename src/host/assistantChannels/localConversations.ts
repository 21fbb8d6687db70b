/*
 * Finds the session id that an owner's messaging channels share and remembers it in memory and on
 * disk. A lookup goes from the map to the owner's own record, then to the legacy folders, and last
 * to an id derived from the owner. What it finds is written to the record, so the legacy folders
 * needn't be searched again.
 */
import { hash } from "node:crypto";
import { lstat, readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { uuidOf } from "@corvane/client-sdk/validation/identifiers.ts";
import { isRecord, isUuidShaped, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";

/**
 * Picks three fields in a fixed order, because this text is compared, hashed and used as a map
 * key. Another order would no longer match stored records.
 */
const ownerText = ({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope) =>
  JSON.stringify({ tenantId, workspaceId, actorId });

/** The record of an owner's conversation. */
export const localConversationFile = (root: string, owner: WorkbenchOwnerScope): string =>
  path.join(root, "local-conversations", `${sha256Bytes(ownerText(owner))}.json`);

/** Where earlier versions kept a conversation for each channel. */
const LEGACY_FOLDERS = ["claw-workspaces", "weixin-workspaces"];
const MAX_LEGACY_FILES = 2000;
const MAX_LEGACY_BYTES = 8192;

/** The same for an owner on every start. Knowing it opens nothing: sessions are guarded by their owner. */
export function localAssistantSessionId({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): string {
  return uuidOf(hash("sha256", `corvane:assistant:local:${tenantId}:${workspaceId}:${actorId}`, "buffer"));
}

/**
 * The owner is compared as JSON text, so a record with the same fields in another order, or with
 * one more, doesn't count.
 */
function sessionIn(text: string, owner: string): string | undefined {
  const record = parseJson(text);
  return isRecord(record) &&
    JSON.stringify(record["owner"]) === owner &&
    typeof record["sessionId"] === "string" &&
    isUuidShaped(record["sessionId"])
    ? record["sessionId"]
    : undefined;
}

/** Remembers which workbench session an owner's messaging channels share. */
export class AssistantLocalConversationStore {
  readonly #root: string;
  readonly #sessions = new Map<string, Promise<string>>();

  constructor(root: string) {
    this.#root = root;
  }

  sessionId(owner: WorkbenchOwnerScope): Promise<string> {
    const key = ownerText(owner);
    const known = this.#sessions.get(key);
    if (known) return known;
    const loading = this.load(owner);
    this.#sessions.set(key, loading);
    // A failed load is forgotten so that the next call tries again. The comparison keeps it from
    // removing a newer promise under the same key.
    loading.catch(() => {
      if (this.#sessions.get(key) === loading) this.#sessions.delete(key);
    });
    return loading;
  }

  async load(owner: WorkbenchOwnerScope): Promise<string> {
    const key = ownerText(owner);
    const file = localConversationFile(this.#root, owner);
    // A record that can't be read is treated like none, and the search goes on.
    const stored = sessionIn(await readFile(file, "utf8").catch(() => ""), key);
    if (stored !== undefined) return stored;
    const legacy = await Promise.all(
      LEGACY_FOLDERS.map((folder) =>
        this.legacySessions(path.join(this.#root, folder, "conversations"), owner),
      ),
    );
    // The most recently modified file wins: of times 100 and 300, the one with 300 comes first.
    const newest = legacy.flat().toSorted((one, other) => other.updatedAt - one.updatedAt)[0];
    const sessionId = newest?.sessionId ?? localAssistantSessionId(owner);
    await writeFileAtomically(file, JSON.stringify({ owner: JSON.parse(key) as unknown, sessionId }));
    return sessionId;
  }

  async legacySessions(
    directory: string,
    owner: WorkbenchOwnerScope,
  ): Promise<{ readonly sessionId: string; readonly updatedAt: number }[]> {
    const key = ownerText(owner);
    const names = (await readdir(directory).catch(() => [])).filter((name) => name.endsWith(".json"));
    // The cap applies to names, before anything is opened.
    const found = names.slice(0, MAX_LEGACY_FILES).map(async (name) => {
      const file = path.join(directory, name);
      const status = await lstat(file);
      if (!status.isFile() || status.size > MAX_LEGACY_BYTES) return [];
      const sessionId = sessionIn(await readFile(file, "utf8"), key);
      return sessionId === undefined ? [] : [{ sessionId, updatedAt: status.mtimeMs }];
    });
    // A file that fails to be read adds nothing, and the others still count.
    return (await Promise.all(found.map((each) => each.catch(() => [])))).flat();
  }
}
