/*
 * Keeps each member's companion record as one JSON file under the root, by tenant and actor, and
 * passes the remembered facts on to a Markdown mirror beside it. Loading, saving, mirroring and
 * removing a workspace go through `serialize`, which queues them by file, so that a read and the
 * write that follows from it form one step. `read` and `write` share the last parsed record,
 * recognised by the file's version. Transcript search and the runtime directory don't touch the
 * record and bypass the queue.
 */
import { mkdir, readFile, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { sameValue } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { digitalPartnerTextSearch } from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import { isForgotten, memoryVisibleToScope } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { isIdentifier } from "@corvane/client-sdk/validation/values.ts";
import { mapInTurns } from "../../main/digitalCompanion/inTurns.ts";
import type { DigitalCompanionStore } from "../../main/digitalCompanion/ports.ts";
import {
  parseStoredDigitalCompanion,
  type StoredDigitalCompanion,
} from "../../main/digitalCompanion/record.ts";
import { withoutWorkspace } from "../../main/digitalCompanion/withoutWorkspace.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { hasCode } from "../files/durable.ts";
import type { DeletedOwner } from "../ownerData/ledger.ts";
import { companionMirror, readCompanionMarkdown, type SearchMemo } from "./markdownMirror.ts";
import { matchingCompanionTranscript } from "./ripgrep.ts";

type Member = Readonly<Record<"tenantId" | "actorId", string>>;

/** By path, for all stores of the process: a read must not fall into the moment of a replacement. */
const inOrder = createKeyedQueue();

/**
 * Both ids become path segments, so they are checked before the join; an actor "../ben" throws
 * instead of naming a folder outside its tenant.
 */
function directoryOf(root: string, { tenantId, actorId }: Member): string {
  if (!isIdentifier(tenantId) || !isIdentifier(actorId)) throw new Error("DIGITAL_COMPANION_SCOPE_INVALID");
  return path.join(root, tenantId, actorId);
}

/**
 * Changes whenever the file is replaced or written, even if its size stays the same. `bigint` is
 * what makes `ctimeNs` available, exact to the nanosecond.
 */
async function versionOf(file: string): Promise<string> {
  const { ino, size, ctimeNs } = await stat(file, { bigint: true });
  return `${ino} ${size} ${ctimeNs}`;
}

interface CompanionRemoval {
  /** For a deleted workspace or account. Returns the folder that nobody else has a share in. */
  removeOwner(owner: DeletedOwner): Promise<string>;
}

export function createDigitalCompanionStore(
  root: string,
  ripgrep = "rg",
): DigitalCompanionStore & CompanionRemoval {
  const memo: SearchMemo = {};
  /** A file that hasn't changed need not be read again: it can hold thousands of facts, and prompts wait for it. */
  let last: { readonly version: string; readonly record: StoredDigitalCompanion } | undefined;

  const fileOf = (member: Member) => path.join(directoryOf(root, member), "companion.json");
  const runtimeDirectory = (member: Member) => path.join(directoryOf(root, member), "workspace");

  // The key is the absolute path, so stores with differently spelled roots share a queue; Windows
  // ignores case in file names, hence the lower case there. Being async, it turns a bad scope into
  // a rejection.
  const serialize = async <Result>(member: Member, step: (file: string) => Promise<Result>) => {
    const file = path.resolve(fileOf(member));
    return inOrder(process.platform === "win32" ? file.toLowerCase() : file, () => step(file));
  };

  async function read(file: string): Promise<StoredDigitalCompanion | undefined> {
    try {
      // Taken before the text is read: if the file is replaced in between, the remembered version
      // is the old one and the next call reads again.
      const version = await versionOf(file);
      if (last?.version !== version) {
        const text = await readFile(file, "utf8");
        last = { version, record: await parseStoredDigitalCompanion(JSON.parse(text)) };
      }
      // Callers get the same object for as long as the file is unchanged, so they must not modify
      // it.
      return last.record;
    } catch (failure) {
      // A missing file means no companion yet; unreadable JSON or a refused record still fails.
      if (hasCode(failure, "ENOENT")) return undefined;
      throw failure;
    }
  }

  async function write(file: string, record: StoredDigitalCompanion): Promise<void> {
    const text = JSON.stringify(record, null, 2);
    // Lets other work run between two long synchronous steps, writing and parsing the JSON.
    await nextTurn();
    // What the reader would refuse must never replace what it can read.
    const checked = await parseStoredDigitalCompanion(JSON.parse(text));
    await writeFileAtomically(file, text);
    // The version has to be taken after the write. `checked` was parsed from the text, so later
    // changes to the caller's object don't reach it.
    last = { version: await versionOf(file), record: checked };
  }

  return {
    load: (scope) => serialize(scope, read),

    save: (scope, record) => serialize(scope, (file) => write(file, record)),

    async removeOwner(owner) {
      const directory = directoryOf(root, owner);
      // With the account gone the member's whole folder goes, so the record needs no rewriting.
      if (owner.accountDeleted) return directory;
      await serialize(owner, async (file) => {
        const record = await read(file);
        // Without a record nothing is written, so a removal doesn't create one.
        if (record) await write(file, withoutWorkspace(record, owner.workspaceId));
      });
      return companionMirror(path.join(directory, "memory"), owner.workspaceId);
    },

    readMarkdown: (scope, query, facts, documents, retained = facts) =>
      serialize(scope, async (file) => {
        const record = await read(file);
        // Carries the code of a missing file, so a caller can test for it in the same way.
        if (!record) throw Object.assign(new Error("DIGITAL_COMPANION_STORE_MISSING"), { code: "ENOENT" });
        const latest = new Map(
          record.memories
            .filter((memory) => memoryVisibleToScope(memory, scope))
            .map((memory) => [memory.id, memory]),
        );
        // What was forgotten or changed since the caller read it stays out of the files.
        const allowed = retained.filter((fact) => {
          const stored = latest.get(fact.id);
          return stored?.status === "active" && !isForgotten(stored) && sameValue(stored, fact);
        });
        const ids = new Set(allowed.map(({ id }) => id));
        // `retained` is what the files may hold, `facts` what this query is about; a fact missing
        // from either is left out. A document needs every one of its source facts, since its text
        // may repeat any of them: sources a1 and b1 with a1 forgotten drop it.
        return readCompanionMarkdown({
          root: path.join(directoryOf(root, scope), "memory"),
          workspaceId: scope.workspaceId,
          ripgrep,
          query,
          facts: facts.filter(({ id }) => ids.has(id)),
          documents: documents.filter(({ sourceFactIds }) => sourceFactIds.every((id) => ids.has(id))),
          retained: allowed,
          memo,
        });
      }),

    async searchTranscript(_scope, query, rows) {
      if (rows.length === 0) return [];
      try {
        return await matchingCompanionTranscript(ripgrep, query, rows);
      } catch (failure) {
        // The search program isn't installed, so the rows are matched in this process; its other
        // failures are passed on.
        if (!hasCode(failure, "ENOENT")) throw failure;
        const search = digitalPartnerTextSearch(query);
        // Each row gives a list of one or none: a match in the second of three makes [[], [row],
        // []], flattened to [row].
        return (await mapInTurns(rows, (row) => (search(row.body) > 0 ? [row] : []))).flat();
      }
    },

    async prepareRuntimeDirectory(scope) {
      const directory = runtimeDirectory(scope);
      await mkdir(directory, { recursive: true, mode: 0o700 });
      // Resolves links, so the result can differ from what `runtimeDirectory` gives for the same
      // scope.
      return realpath(directory);
    },

    runtimeDirectory,
  };
}
