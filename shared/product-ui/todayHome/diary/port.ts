import type {
  TodayDiaryComposeRequest,
  TodayDiaryContent,
  TodayDiaryStore,
} from "@corvane/client-sdk/todayHome/diary.ts";

/** The member's diary. */
export interface TodayDiarySource {
  readonly store: TodayDiaryStore;
  /** Has the day's page written from what the day held. */
  readonly compose: (date: string, events: TodayDiaryComposeRequest["events"]) => Promise<TodayDiaryContent>;
}
