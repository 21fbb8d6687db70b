import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import type { TodayBriefAgentConsent } from "@corvane/client-sdk/todayHome/brief/agentHistory.ts";
import type {
  InformationKind,
  TodayBriefPreferences,
  TodayCompanionPolicy,
  TodayInformationPreference,
} from "@corvane/client-sdk/todayHome/settings.ts";
import type { InvalidationSource } from "../../data/invalidation.ts";

/** What the member wants to read, and when they want to hear of it. */
export interface TodayPreferencesSource {
  readonly loadBrief: () => Promise<TodayBriefPreferences>;
  readonly saveBrief: (preferences: TodayBriefPreferences) => Promise<TodayBriefPreferences>;
  readonly loadInformation: (kind: InformationKind) => Promise<TodayInformationPreference>;
  readonly saveInformation: (
    kind: InformationKind,
    preference: TodayInformationPreference,
  ) => Promise<TodayInformationPreference>;
  /** Whether the brief may read conversations with other coding agents. */
  readonly loadAgentConsent: () => Promise<TodayBriefAgentConsent>;
  readonly saveAgentConsent: (consent: TodayBriefAgentConsent) => Promise<TodayBriefAgentConsent>;
  readonly loadNotices: () => Promise<TodayCompanionPolicy>;
  readonly saveNotices: (policy: TodayCompanionPolicy) => Promise<TodayCompanionPolicy>;
  readonly onChanged: InvalidationSource;
}

/** Which kinds of folders may be listed, on all the member's computers. */
export interface TodayFolderConsentSource {
  readonly key: string;
  readonly load: () => Promise<TodayFolderConsent>;
  readonly save: (consent: TodayFolderConsent) => Promise<TodayFolderConsent>;
}

export type NoticePermission = "granted" | "denied" | "unsupported" | "default";

/** Notices of the operating system. */
export interface TodayNoticePermissions {
  readonly permission: () => Promise<NoticePermission>;
  readonly requestPermission: () => Promise<NoticePermission>;
}
