/** Tells the notices that an edition is there to be read. */
export const BRIEF_READY_EVENT = "corvane:today-brief-ready";

export interface BriefReadyDetail {
  /** The title of its first story. */
  readonly headline: string;
  /** Whether its member has had it on their page since. */
  readonly isShown: () => boolean;
}
