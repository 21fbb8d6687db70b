/*
 * Stores the home folder connections of each owner as one JSON file. Loading checks the content
 * against a schema built once from this computer's fixed paths, so a record that names different
 * paths is rejected. Saving writes the list as given, and a wrong entry shows up only at the next
 * load.
 */
import path from "node:path";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { list, uniqueBy } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type {
  FixedFolderPaths,
  HomeFolderConnection,
  HomeFolderRecordStore,
} from "../../main/homeFolders/ports.ts";
import { HOME_FOLDER_KINDS } from "../../shared/homeFolders/types.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";
import { readTextIfPresent } from "../files/readText.ts";

const MAX_BOOKMARK_LENGTH = 65_536;

/**
 * The owner key is hashed, so none of its characters can affect the path. The start step uses this
 * function too, which keeps both sides on the same file name.
 */
export const homeFolderRecord = (root: string, owner: WorkbenchOwnerScope): string =>
  path.join(root, `${sha256Bytes(workbenchOwnerKey(owner))}.json`);

function recordSchema(expectedPaths: FixedFolderPaths, home: string) {
  const withPath = z
    .looseObject({
      kind: z.enum(HOME_FOLDER_KINDS),
      path: z.string().check(z.refine((value) => path.isAbsolute(value))),
      bookmark: z.string().check(z.regex(/\S/), z.maxLength(MAX_BOOKMARK_LENGTH)),
    })
    .check(
      z.refine(({ kind, path: recorded }) => {
        // Resolving first makes different spellings comparable. With home "/home/u", an "other"
        // path of "/home/u/" resolves to the home folder and is refused, while "/home/u/work"
        // passes. The other kinds must equal their expected path exactly.
        const resolved = path.resolve(recorded);
        if (kind !== "other") return resolved === expectedPaths[kind];
        return resolved !== path.resolve(home) && resolved !== path.parse(resolved).root;
      }),
    );
  const other = z.looseObject({ kind: z.literal("other"), scope: z.literal("already-accessible") });
  // Kinds may not repeat, so a valid list is never longer than the list of kinds.
  return list(z.union([other, withPath]), HOME_FOLDER_KINDS.length).check(uniqueBy(({ kind }) => kind));
}

/** One small file for each owner, which says what is connected on this computer. */
export class HomeFolderRecords implements HomeFolderRecordStore {
  readonly #root: string;
  readonly #schema: ReturnType<typeof recordSchema>;

  constructor(root: string, expectedPaths: FixedFolderPaths, home: string) {
    this.#root = root;
    this.#schema = recordSchema(expectedPaths, home);
  }

  file(owner: WorkbenchOwnerScope): string {
    return homeFolderRecord(this.#root, owner);
  }

  async load(owner: WorkbenchOwnerScope): Promise<readonly HomeFolderConnection[]> {
    const text = await readTextIfPresent(this.file(owner));
    // An absent file means that nothing is connected yet. Malformed JSON throws from JSON.parse
    // before the schema is reached; content that parses but does not fit is reported with the
    // code.
    return text === undefined ? [] : parse(this.#schema, JSON.parse(text), "HOME_FOLDER_RECORD_INVALID");
  }

  save(owner: WorkbenchOwnerScope, connections: readonly HomeFolderConnection[]): Promise<void> {
    // This replaces the owner's whole record, so callers pass the complete list and not just a
    // change.
    return writeFileAtomically(this.file(owner), JSON.stringify(connections));
  }
}
