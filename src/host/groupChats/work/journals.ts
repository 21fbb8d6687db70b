/*
 * Stores the message workbench's records as JSON files, one folder for each kind under a common
 * root, with the working folders of the rooms beside them. The object built at the end reads,
 * writes, lists and removes single records by kind and name. The two functions before it look at
 * the same folders directly: one tells whether any work is pending, the other collects the paths
 * that belong to an owner. They depend on the same naming rule, so a change to how records are
 * named concerns both sides.
 */
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { roomDigest } from "../../../main/messageWorkbench/rooms/binding.ts";
import type { JournalKind, MessageWorkbenchFiles } from "../../../main/messageWorkbench/ports.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readWorkMessageAttachment } from "../workMessageFile.ts";

/**
 * Turns a missing file into undefined and rethrows any other failure, so that a denied access is
 * not taken for an absent record.
 */
const absentWhenMissing = (failure: NodeJS.ErrnoException): undefined => {
  if (failure.code !== "ENOENT") throw failure;
};

const NAME = /^[0-9a-f]{64}\.json$/;

/** Whether anything waits for its start or its delivery; asked before the workbench is loaded. */
export async function hasOpenMessages(root: string): Promise<boolean> {
  // Here a folder that can't be read counts as empty, whatever the reason; list further down
  // forgives absence alone.
  const listed = await Promise.all(
    (["queued", "active"] as const).map((kind) => readdir(path.join(root, kind)).catch(() => [])),
  );
  return listed.flat().some((name) => NAME.test(name));
}

/** The records of a deleted owner's messages, and the folders of their rooms. */
export async function messageOwnerData(root: string, owner: WorkbenchOwnerScope): Promise<readonly string[]> {
  const kinds: readonly JournalKind[] = ["queued", "active", "bindings", "files"];
  const records = new Set<string>();
  const rooms = new Set<string>();
  for (const kind of kinds) {
    const folder = path.join(root, kind);
    for (const name of (await readdir(folder).catch(() => [])).filter((each) => NAME.test(each))) {
      const record = parseJson(await readFile(path.join(folder, name), "utf8").catch(() => ""));
      const { owner: recorded, roomId } = isRecord(record) ? record : {};
      // A record without a valid owner is skipped, so one damaged file doesn't end the search.
      if (!isWorkbenchOwnerScope(recorded) || !sameWorkbenchOwner(recorded, owner)) continue;
      // A name found under one kind is returned under all four, so some of the paths may not
      // exist.
      records.add(name);
      if (typeof roomId === "string") rooms.add(roomDigest(owner, roomId));
    }
  }
  // The records last: they tell which rooms there are.
  return [
    ...[...rooms].map((room) => path.join(root, room)),
    ...kinds.flatMap((kind) => [...records].map((name) => path.join(root, kind, name))),
  ];
}

/** The message workbench's records, and a folder for each room. */
export function messageWorkbenchFiles(root: string): MessageWorkbenchFiles {
  const fileOf = (kind: JournalKind, name: string) => path.join(root, kind, `${name}.json`);
  return {
    async read(kind, name) {
      const text = await readFile(fileOf(kind, name), "utf8").catch(absentWhenMissing);
      return text === undefined ? undefined : (JSON.parse(text) as unknown);
    },
    write: (kind, name, value) => writeFileAtomically(fileOf(kind, name), JSON.stringify(value)),
    remove: (kind, name) => rm(fileOf(kind, name), { force: true }),
    async list(kind) {
      const names = (await readdir(path.join(root, kind)).catch(absentWhenMissing)) ?? [];
      // Cuts off ".json": the 64 digits that remain are the name that read and remove expect.
      return names.filter((name) => NAME.test(name)).map((name) => name.slice(0, 64));
    },
    async roomDirectory(digest) {
      const directory = path.join(root, digest);
      await mkdir(directory, { recursive: true, mode: 0o700 });
      return directory;
    },
    async readReplyFile(directory, file) {
      const attachment = await readWorkMessageAttachment(directory, file).catch(absentWhenMissing);
      // An empty file counts as no file.
      return attachment?.bytes.length ? attachment.bytes : undefined;
    },
  };
}
