/** A conversation's working directory as screens know it. */
export interface WorkbenchDirectory {
  readonly path: string;
  /** The host's directory bookmark; empty for a logical path without a local grant. */
  readonly authorizationId: string;
  readonly binding: "project" | "conversation";
}
