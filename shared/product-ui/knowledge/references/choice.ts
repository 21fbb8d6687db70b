/** A document at the version that was on screen when it was picked. */
export interface KnowledgeChoice {
  readonly id: string;
  readonly version: number;
  readonly title: string;
}
