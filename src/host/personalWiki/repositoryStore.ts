/*
 * Keeps, as one JSON file for each member and workspace, the list of opened wiki repositories and
 * which of them is active. Loading trusts nothing in the file: the version and each record are
 * checked, and a single bad record makes the whole load fail. Saving replaces the file through
 * writeFileAtomically. Both find the file through the same method, which accepts only UUIDs.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { isRecord, isUuid, parseJson, textOf } from "@corvane/client-sdk/validation/values.ts";
import type {
  PersonalWikiRepositoryRecord,
  PersonalWikiRepositoryState,
  PersonalWikiRepositoryStore,
} from "../../main/personalWiki/ports.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { hasCode } from "../files/durable.ts";

const STATE_INVALID = "DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_INVALID";
/**
 * load accepts exactly this version, so a change of format that raises it needs a way to read the
 * older files.
 */
const SCHEMA_VERSION = 1;
/**
 * Counted in UTF-16 units, as a string's length is. The keys also list the fields that read
 * accepts.
 */
const MAX_LENGTHS = { bookmark: 65_536, createdAt: 64, id: 64, path: 4096, name: 120 } as const;
/**
 * Matches "/" or "C:\" and nothing longer.
 */
const isFilesystemRoot = textOf(/^(?:\/|[a-z]:[\\/])$/i);
const isAbsolutePath = textOf(/^(?:\/|[a-z]:[\\/])/i);

function requireValid(isValid: boolean, code = STATE_INVALID): void {
  if (!isValid) throw new Error(code);
}

function storedRepository(value: unknown): PersonalWikiRepositoryRecord {
  if (!isRecord(value)) throw new Error(STATE_INVALID);
  // Only a root may lack a name: for the folder "/" the empty name becomes "/", for any other
  // folder it stays empty and is refused below.
  const { path: folder, name } = value;
  // A root has no last component to be named after.
  const record = { ...value, name: name === "" && isFilesystemRoot(folder) ? folder : name };
  // Blank text is refused, but valid text is returned untrimmed.
  const read = (key: keyof typeof MAX_LENGTHS): string => {
    const text = (record as Record<string, unknown>)[key];
    if (typeof text !== "string" || text.trim() === "" || text.length > MAX_LENGTHS[key])
      throw new Error(STATE_INVALID);
    return text;
  };
  // Built from the checked fields alone, so unknown properties in the file are dropped.
  const repository = {
    bookmark: read("bookmark"),
    createdAt: read("createdAt"),
    id: read("id"),
    name: read("name"),
    path: read("path"),
  };
  requireValid(Number.isFinite(Date.parse(repository.createdAt)), "DESKTOP_PERSONAL_WIKI_VERSION_INVALID");
  requireValid(isUuid(repository.id), "DESKTOP_PERSONAL_WIKI_ID_INVALID");
  requireValid(isAbsolutePath(repository.path));
  return repository;
}

/** Which folders each member has opened in each workspace, with the grants that never leave the host. */
export class JsonDesktopPersonalWikiRepositoryStore implements PersonalWikiRepositoryStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  async load(actorId: string, workspaceId: string): Promise<PersonalWikiRepositoryState> {
    let text: string;
    try {
      text = await readFile(this.file(actorId, workspaceId), "utf8");
    } catch (cause) {
      // No file yet means that nothing was opened, which is a normal state. Any other failure must
      // not look like an empty list, or the next save could overwrite the real one.
      if (hasCode(cause, "ENOENT")) return { repositories: [] };
      throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_READ_FAILED", { cause });
    }
    const state = parseJson(text);
    if (
      !isRecord(state) ||
      state["schemaVersion"] !== SCHEMA_VERSION ||
      !Array.isArray(state["repositories"])
    )
      throw new Error(STATE_INVALID);
    const repositories = state["repositories"].map(storedRepository);
    // An active ID that belongs to none of the records is left out, so the caller never gets one
    // without its repository.
    const active = repositories.find(({ id }) => id === state["activeRepositoryId"]);
    return { repositories, ...(active && { activeRepositoryId: active.id }) };
  }

  async save(actorId: string, workspaceId: string, state: PersonalWikiRepositoryState): Promise<void> {
    // Outside the try, so that an invalid ID keeps its own code and isn't reported as a failed
    // save.
    const file = this.file(actorId, workspaceId);
    try {
      await writeFileAtomically(file, JSON.stringify({ schemaVersion: SCHEMA_VERSION, ...state }));
    } catch (cause) {
      throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_SAVE_FAILED", { cause });
    }
  }

  file(actorId: string, workspaceId: string): string {
    // Both IDs become parts of the path. A UUID has no separators or dots, so the file can't land
    // outside the root.
    requireValid(isUuid(actorId) && isUuid(workspaceId), "DESKTOP_PERSONAL_WIKI_ID_INVALID");
    return path.join(this.#root, actorId, `${workspaceId}.json`);
  }
}
