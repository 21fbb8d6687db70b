/*
 * Holds the unsaved texts of a skill's files, at most one per path, in state that is kept under
 * the caller's key. Each draft pairs the edited text with the file as first seen, and both change
 * detection and the notice about outside changes compare against that base.
 */
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import * as z from "zod/mini";
import { useKeptState, type DraftSchema } from "../../data/drafts.ts";

export interface FileDraft {
  /** The file as it was when the editing began. */
  readonly base: SkillPageFile;
  readonly content: string;
}

type Drafts = readonly FileDraft[];

/**
 * Compares texts rather than remembering that something was typed, so restoring the original text
 * makes a draft unchanged again.
 */
export const isChanged = (draft: FileDraft | undefined): boolean =>
  draft !== undefined && draft.content !== draft.base.content;

/**
 * Checks drafts that are read back from storage. Its fields must stay in step with
 * `SkillPageFile`, because the cast hides a mismatch from the type checker.
 */
const keptSchema = z.array(
  z.object({
    content: z.string(),
    base: z.object({
      path: z.string(),
      mediaType: z.string(),
      content: z.string(),
      sha256: z.string(),
      size: z.number(),
      skillVersion: z.number(),
      approved: z.boolean(),
    }),
  }),
) as DraftSchema<Drafts>;

/**
 * Reduces drafts to those worth keeping. Of one changed and one untouched draft only the first
 * remains; with none changed the result is undefined, not an empty list.
 */
function changedOnes(drafts: Drafts | undefined): Drafts | undefined {
  const changed = drafts?.filter(isChanged) ?? [];
  return changed.length > 0 ? changed : undefined;
}

/** The files that are being edited. They outlive a switch to another file, a reload and a crash. */
export function useFileDrafts(key: string) {
  const [drafts = [], setDrafts] = useKeptState(key, keptSchema, changedOnes);
  const without = (path: string, all: Drafts = []) => all.filter(({ base }) => base.path !== path);
  return {
    all: drafts,
    isDirty: drafts.some(isChanged),
    find: (path: string) => drafts.find(({ base }) => base.path === path),
    edit: (file: SkillPageFile, content: string) =>
      setDrafts((current = []) => {
        // Later edits reuse the first base even if `file` has been refreshed since. Taking the new
        // file instead would hide that it changed during the editing.
        const base = current.find((each) => each.base.path === file.path)?.base ?? file;
        return [...without(file.path, current), { base, content }];
      }),
    discard: (path: string) => setDrafts((current) => without(path, current)),
  };
}

export type FileDrafts = ReturnType<typeof useFileDrafts>;
