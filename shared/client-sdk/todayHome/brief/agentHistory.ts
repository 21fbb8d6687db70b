import * as z from "zod/mini";

/** Whether conversations with other coding agents may feed the member's brief, and those that did last. */
export interface TodayBriefAgentHistory {
  readonly enabled: boolean;
  /** Changes with the consent. */
  readonly version: number;
  /** JSON text. */
  readonly conversations: string;
}

export const briefAgentHistoryInput = z.lazy(() => z.strictObject({ enabled: z.boolean() }));

/** What pages know of it. */
export type TodayBriefAgentConsent = Pick<TodayBriefAgentHistory, "enabled" | "version">;
