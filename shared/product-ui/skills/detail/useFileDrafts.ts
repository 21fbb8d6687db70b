import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import { useState } from "react";

export interface FileDraft {
  /** The file as it was when the editing began. */
  readonly base: SkillPageFile;
  readonly content: string;
}

export const isChanged = (draft: FileDraft | undefined): boolean =>
  draft !== undefined && draft.content !== draft.base.content;

/** The files that are being edited. They outlive a switch to another file, and a reload. */
export function useFileDrafts() {
  const [drafts, setDrafts] = useState<ReadonlyMap<string, FileDraft>>(new Map());
  return {
    all: drafts,
    isDirty: drafts.values().some(isChanged),
    edit: (file: SkillPageFile, content: string) =>
      setDrafts((current) =>
        new Map(current).set(file.path, { base: current.get(file.path)?.base ?? file, content }),
      ),
    discard: (path: string) => setDrafts((current) => new Map([...current].filter(([key]) => key !== path))),
  };
}

export type FileDrafts = ReturnType<typeof useFileDrafts>;
