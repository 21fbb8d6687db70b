export interface Passage {
  readonly old: string;
  readonly new: string;
  /** Whether every such passage is replaced. */
  readonly all?: boolean;
}

/** What the edited parts hold now, if the passage was found as often as it may be. */
export interface EditedParts {
  readonly count: number;
  readonly parts: ReadonlyMap<string, string>;
  /** For whoever has asked for it. */
  readonly remark?: string;
}

/** The message tells an agent what to do instead. */
export class UnsupportedEdit extends Error {}
