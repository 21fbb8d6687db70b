/*
 * Keeps skills as versioned records, with their files and revisions in two tables beside them.
 * Each change goes through one transaction: the record gets its new version, the name is checked,
 * the files are written, and a revision is added under that version. A throw at any step undoes
 * the ones before it, and several checks rely on this by running after the write they judge.
 * Library skills and worker skills share the tables, and the prefix given to skillStore just
 * selects the error codes.
 */
import { hash } from "node:crypto";
import { isTextSkillFile, SKILL_MANIFEST, type SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import { keyFilesIn, withoutKeyFiles } from "@corvane/client-sdk/skills/keyFiles.ts";
import { withUtf8Markdown } from "@corvane/client-sdk/skills/markdownFiles.ts";
import { withSkillTexts } from "@corvane/client-sdk/skills/manifest.ts";
import type {
  SkillChange,
  SkillFileRecord,
  SkillRecord,
  SkillRevisionRecord,
} from "@corvane/client-sdk/skills/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import {
  recordTable,
  type RecordChange,
  type StoredRecord,
  type WorkspaceScope,
} from "../storage/records.ts";
import { checkFile, checkLayout, checkPath, type CheckedFile, type CodePrefix } from "./bundle.ts";

export type SkillFields = Omit<SkillRecord, "id" | "version" | "createdAt" | "updatedAt">;
export type StoredSkill = StoredRecord<SkillFields>;
export type Author = WorkspaceScope & Pick<WorkspaceCaller, "actorId">;

/** Whose skills these are. Names are unique within one library. */
export type Library = Pick<SkillFields, "layer" | "ownerActorId" | "ownerWorkerId">;

/** The new files of a skill, or the skill to copy them from, but for the paths that are left out. */
export type FileSource =
  | readonly SkillFileInput[]
  | { readonly id: string; readonly leftOut?: readonly string[] };

/**
 * Older revisions stay in the table and are merely not returned.
 */
const MAX_LISTED_REVISIONS = 200;

/**
 * Both prefixes name the same table, so two of these objects differ in nothing but their error
 * codes.
 */
const skillTable = (prefix: CodePrefix) =>
  recordTable<SkillFields>({
    name: "skills",
    aggregateType: "skill",
    notFoundCode: `${prefix}_NOT_FOUND`,
    conflictCode: `${prefix}_VERSION_CONFLICT`,
    // The worker is tested first because a worker's skill also has the layer PERSONAL and an
    // ownerActorId, and would otherwise be announced to that member as one of their own. A hub
    // skill has no single target user.
    event: ({ layer, ownerActorId, ownerWorkerId }) =>
      ownerWorkerId
        ? { payload: { workerId: ownerWorkerId } }
        : { targetUserId: layer === "PERSONAL" ? ownerActorId : undefined },
  });

export const skillRecords = skillTable("KNOWLEDGE");

/**
 * The inserts below name no columns, so their values must follow the column order given here. The
 * unique key on the path is what makes INSERT OR REPLACE overwrite a file. Removing a skill
 * deletes its record alone and leaves files and revisions to the cascade.
 */
export const skillMigrations = {
  "create-skills": skillRecords.createTable(),
  "index-skill-workers": skillRecords.createIndex("ownerWorkerId", "layer", "ownerActorId"),
  "create-skill-files": `
    CREATE TABLE skill_files (
      workspace_id TEXT NOT NULL,
      skill_id TEXT NOT NULL,
      path TEXT NOT NULL,
      media_type TEXT NOT NULL,
      size INTEGER NOT NULL,
      sha256 TEXT NOT NULL,
      content BLOB NOT NULL,
      UNIQUE (workspace_id, skill_id, path),
      FOREIGN KEY (workspace_id, skill_id) REFERENCES skills (workspace_id, id) ON DELETE CASCADE
    ) STRICT;
    CREATE TABLE skill_revisions (
      workspace_id TEXT NOT NULL,
      skill_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      data TEXT NOT NULL,
      PRIMARY KEY (workspace_id, skill_id, version),
      FOREIGN KEY (workspace_id, skill_id) REFERENCES skills (workspace_id, id) ON DELETE CASCADE
    ) STRICT`,
  "store-markdown-as-utf8"({ sql }: ControlPlane) {
    // Lists the files without their content, which is then read one at a time, so a large library
    // is not held in memory at once. LIKE ignores the case of ASCII letters, so "README.MD" is
    // found too.
    const files = sql.all`SELECT rowid, path, media_type FROM skill_files
      WHERE media_type = 'text/markdown' OR path LIKE '%.md' OR path LIKE '%.markdown'`;
    for (const { rowid, path, media_type: mediaType } of files) {
      const stored = sql.get`SELECT content FROM skill_files WHERE rowid = ${rowid as number}`;
      const bytes = stored?.["content"] as Uint8Array;
      const content = withUtf8Markdown(String(path), String(mediaType), bytes);
      // An identity check: the same array coming back means that there was nothing to convert.
      if (content === bytes) continue;
      // Size and hash must follow the content, since previews find files by their hash. The
      // skill's version stays as it is, and no revision is added.
      sql.run`UPDATE skill_files SET content = ${content}, size = ${content.length},
        sha256 = ${hash("sha256", content)} WHERE rowid = ${rowid as number}`;
    }
  },
};

/**
 * The one rule for equal names. freeName in importSkill.ts lowercases in the same way and has to
 * stay in step.
 */
export const isSameName = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** Skills with their files and revisions. It checks no rights. A tag of null skips the version check. */
export function skillStore(plane: ControlPlane, prefix: CodePrefix) {
  const { sql } = plane;
  const table = skillTable(prefix);

  // With a worker, the worker alone selects the skills, so layer and owner may hold anything.
  // Without one, ownerWorkerId must be null, or the skills a member made for workers would turn up
  // among their personal ones. Hub skills are listed whoever owns them.
  const list = (scope: WorkspaceScope, { layer, ownerActorId, ownerWorkerId }: Library): StoredSkill[] =>
    table.list(plane, scope, {
      where: ownerWorkerId
        ? { ownerWorkerId }
        : { ownerWorkerId: null, layer, ownerActorId: layer === "PERSONAL" ? ownerActorId : undefined },
      // The order of creation. In that of the table, SQLite reads the skills of all workers for the few of one.
      ...(ownerWorkerId && { orderBy: "createdAt" }),
    });

  // When a skill is renamed, its row already has the new name by now, so ownId keeps it from
  // clashing with itself. On creation nothing is stored yet and ownId is left out.
  function requireFreeName(scope: WorkspaceScope, library: Library, name: string, ownId?: string): void {
    if (list(scope, library).some((skill) => skill.id !== ownId && isSameName(skill.name, name))) {
      throw new ApiError(409, `${prefix}_NAME_CONFLICT`);
    }
  }

  function putFile(
    { workspaceId, id }: StoredSkill,
    { path, mediaType, size, sha256, bytes }: CheckedFile,
  ): void {
    sql.run`INSERT OR REPLACE INTO skill_files
      VALUES (${workspaceId}, ${id}, ${path}, ${mediaType}, ${size}, ${sha256}, ${bytes})`;
  }

  /** No import brings keys, so none takes away what the owner has added. Those of the hub go with the rest. */
  function ownKeyFiles(skill: StoredSkill): readonly string[] {
    if (skill.layer !== "PERSONAL") return [];
    // The paths narrow the choice first, so content is read just for files that may hold keys.
    // Their content then decides which ones are kept.
    const files = sql.all`SELECT path FROM skill_files
      WHERE workspace_id = ${skill.workspaceId} AND skill_id = ${skill.id}` as unknown as { path: string }[];
    return withoutKeyFiles(keyFilesIn({ files }).map((path) => file(skill, path))).leftOut;
  }

  function setFiles(skill: StoredSkill, source: FileSource): void {
    const { workspaceId, id } = skill;
    // The paths travel as one JSON parameter, whatever their number. For an empty list NOT IN is
    // true for each row, so all files go.
    sql.run`DELETE FROM skill_files WHERE workspace_id = ${workspaceId} AND skill_id = ${id}
      AND path NOT IN (SELECT value FROM json_each(${JSON.stringify(ownKeyFiles(skill))}))`;
    // An array has no id property, so this tells a skill to copy from apart from a list of files.
    if ("id" in source) {
      // The rows are copied inside the database, without loading their content. The layout can
      // therefore be checked only afterwards, on what is stored.
      sql.run`INSERT OR REPLACE INTO skill_files SELECT workspace_id, ${id}, path, media_type, size, sha256, content
        FROM skill_files WHERE workspace_id = ${workspaceId} AND skill_id = ${source.id}
          AND path NOT IN (SELECT value FROM json_each(${JSON.stringify(source.leftOut ?? [])}))`;
      checkStoredLayout(skill);
      return;
    }
    // All files are checked before the first is written. If one fails, the transaction of the
    // caller also brings back the files deleted above.
    const files = source.map((file) => checkFile(prefix, file));
    checkLayout(prefix, files);
    for (const file of files) putFile(skill, file);
  }

  function checkStoredLayout({ workspaceId, id }: StoredSkill): void {
    // Path and size are all these rows have, despite the cast, so checkLayout must not rely on any
    // other field.
    const rows = sql.all`SELECT path, size FROM skill_files WHERE workspace_id = ${workspaceId} AND skill_id = ${id}`;
    checkLayout(prefix, rows as unknown as CheckedFile[]);
  }

  // Expects the skill as it is after the update. The version is part of the primary key, so a
  // second revision for the same version would fail.
  function addRevision(author: Author, skill: StoredSkill, change: SkillChange, path?: string): void {
    const { workspaceId, id, version, updatedAt: changedAt } = skill;
    const revision: SkillRevisionRecord = { version, change, path, changedBy: author.actorId, changedAt };
    sql.run`INSERT INTO skill_revisions VALUES (${workspaceId}, ${id}, ${version}, ${JSON.stringify(revision)})`;
  }

  /** One new version: the fields, whatever `write` does to the files, and its revision. */
  const revise = (
    author: Author,
    { id, tag, change, path }: { id: string; tag: string | null; change: SkillChange; path?: string },
    fields: RecordChange<SkillFields>,
    write?: (skill: StoredSkill) => void,
  ): StoredSkill =>
    plane.transaction(() => {
      // Comes first because it compares the tag and returns the skill with its new version, which
      // the steps below need.
      const skill = table.update(plane, author, { id, tag, eventType: "SkillUpdated" }, fields);
      if (fields.name !== undefined) requireFreeName(author, skill, fields.name, id);
      write?.(skill);
      addRevision(author, skill, change, path);
      return skill;
    });

  // skillVersion is the present version of the skill, not the one in which this file was last
  // saved.
  const toFile = (row: Readonly<Record<string, unknown>>, skillVersion: number): SkillFileRecord => ({
    path: row["path"] as string,
    mediaType: row["media_type"] as string,
    size: row["size"] as number,
    sha256: row["sha256"] as string,
    content: (row["content"] as Uint8Array).toBase64(),
    skillVersion,
    approved: true,
  });

  function findFile({ workspaceId, id, version }: StoredSkill, path: string): SkillFileRecord | undefined {
    const row = sql.get`SELECT * FROM skill_files
      WHERE workspace_id = ${workspaceId} AND skill_id = ${id} AND path = ${checkPath(prefix, path)}`;
    return row && toFile(row, version);
  }

  function file(skill: StoredSkill, path: string): SkillFileRecord {
    const found = findFile(skill, path);
    if (!found) throw new ApiError(404, `${prefix}_FILE_NOT_FOUND`);
    return found;
  }

  /** Agents read the manifest, and an export is recognised by its name. */
  function renameInManifest(skill: StoredSkill, { name, description }: RecordChange<SkillFields>): void {
    // Switching a skill on or off changes neither text, so the manifest is not even read then.
    const manifest =
      name === undefined && description === undefined ? undefined : findFile(skill, SKILL_MANIFEST);
    if (!manifest) return;
    const text = Buffer.from(manifest.content, "base64").toString();
    const content = Buffer.from(withSkillTexts(text, { name, description })).toString("base64");
    // An unchanged manifest is not written again. A changed one passes through checkFile, as
    // putFile needs the size and hash of the new content.
    if (content !== manifest.content) putFile(skill, checkFile(prefix, { ...manifest, content }));
  }

  return {
    list,
    file,
    find: (scope: WorkspaceScope, id: string) => table.find(plane, scope, id.toLowerCase()),

    /** The manifest comes first. */
    files: ({ workspaceId, id, version }: StoredSkill): SkillFileRecord[] =>
      sql.all`SELECT * FROM skill_files WHERE workspace_id = ${workspaceId} AND skill_id = ${id}
        ORDER BY path <> 'SKILL.md', path`.map((row) => toFile(row, version)),

    // Sorted by path alone, so the manifest is not moved to the front as it is in files.
    paths: ({ workspaceId, id }: StoredSkill): string[] =>
      sql.all`SELECT path FROM skill_files WHERE workspace_id = ${workspaceId} AND skill_id = ${id} ORDER BY path`.map(
        ({ path }) => path as string,
      ),

    /** Leaves the content of binary files unread. */
    filesForDisplay: (skill: StoredSkill): SkillFileRecord[] =>
      sql.all`SELECT path, media_type, size, sha256, x'' AS content FROM skill_files
        WHERE workspace_id = ${skill.workspaceId} AND skill_id = ${skill.id} ORDER BY path <> 'SKILL.md', path`
        .map((row) => toFile(row, skill.version))
        .map((listed) =>
          isTextSkillFile(listed.path, listed.mediaType) ? file(skill, listed.path) : listed,
        ),

    /** Newest first. */
    revisions: ({ workspaceId, id }: StoredSkill): SkillRevisionRecord[] =>
      sql.all`SELECT data FROM skill_revisions WHERE workspace_id = ${workspaceId} AND skill_id = ${id}
        ORDER BY version DESC LIMIT ${MAX_LISTED_REVISIONS}`.map(
        (row) => JSON.parse(row["data"] as string) as SkillRevisionRecord,
      ),

    create: (author: Author, fields: Omit<SkillFields, "enabled">, files: FileSource): StoredSkill =>
      plane.transaction(() => {
        requireFreeName(author, fields, fields.name);
        const skill = table.create(plane, author, "SkillCreated", { ...fields, enabled: true });
        // The record must exist by now, since the files refer to it by foreign key.
        setFiles(skill, files);
        addRevision(author, skill, "CREATED");
        return skill;
      }),

    /** With `files`, they replace all that the skill has, but for its own keys. */
    update(
      author: Author,
      id: string,
      tag: string | null,
      fields: RecordChange<SkillFields>,
      files?: FileSource,
    ) {
      // Files outrank the switch, and the switch outranks other fields: name with enabled false is
      // recorded as DISABLED, and with files as REPLACED. Only a change with neither is UPDATED,
      // which importSkill takes for an edit by hand. So switching a skill off does not stop its
      // recording from being imported over it.
      const switched = fields.enabled === undefined ? undefined : fields.enabled ? "ENABLED" : "DISABLED";
      const change = files ? "REPLACED" : (switched ?? "UPDATED");
      // New files bring their own manifest, which is stored as it comes, even if the name given in
      // fields differs.
      return revise(author, { id, tag, change }, fields, (skill) =>
        files ? setFiles(skill, files) : renameInManifest(skill, fields),
      );
    },

    upsertFile(author: Author, id: string, tag: string | null, input: SkillFileInput, createOnly = false) {
      const checked = checkFile(prefix, input);
      const saved = revise(author, { id, tag, change: "FILE_SAVED", path: checked.path }, {}, (skill) => {
        // Checked inside the transaction, so no other save can take the path between this check
        // and the write.
        if (createOnly && findFile(skill, checked.path)) throw new ApiError(409, `${prefix}_FILE_EXISTS`);
        putFile(skill, checked);
        // Judges the whole skill with the new file in it, because a file that is fine alone may
        // break the layout of the set.
        checkStoredLayout(skill);
      });
      // Read back with the saved skill, so the result carries the new version for the client's
      // next tag.
      return file(saved, checked.path);
    },

    deleteFile: (author: Author, id: string, tag: string | null, path: string): StoredSkill =>
      revise(author, { id, tag, change: "FILE_DELETED", path }, {}, (skill) => {
        // A missing file throws here, which also undoes the version that was just raised.
        sql.run`DELETE FROM skill_files
          WHERE workspace_id = ${skill.workspaceId} AND skill_id = ${id} AND path = ${file(skill, path).path}`;
        checkStoredLayout(skill);
      }),

    remove: (scope: WorkspaceScope, id: string, tag: string | null): void =>
      table.remove(plane, scope, { id, tag, eventType: "SkillDeleted" }),
  };
}
