/** A folder that has been approved for work. */
export interface DirectorySelection {
  /** In canonical form, as it was chosen: links are not resolved. */
  readonly path: string;
  /** The opaque token of this one approval. */
  readonly bookmark: string;
}
