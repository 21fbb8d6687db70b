import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { HomeFolderKind } from "@corvane/client-sdk/homeFolders/consent.ts";
import type { InboxNotification, NotificationPage } from "@corvane/client-sdk/inbox/types.ts";
import type { WorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import type { TodayInsightBatch } from "@corvane/client-sdk/todayHome/insights.ts";
import type {
  TodayReminder,
  TodayReminderMutation,
  TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import type { TodayBriefWeather } from "@corvane/client-sdk/todayHome/brief/weather.ts";
import type { TodayBriefSchedule, TodayHomeCardPreferences } from "@corvane/client-sdk/todayHome/settings.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import type { FunctionComponent, ReactNode, Ref } from "react";
import type { InvalidationSource } from "../data/invalidation.ts";
import type { CompanionMemorySource } from "../digitalCompanion/memory/memoryPort.ts";
import type { WorkbenchControls } from "../workbench/types.ts";
import type { TodayBriefArchive } from "./brief/engine/archive.ts";
import type { MessageFlight } from "./companion/FlyingMessage.tsx";
import type { TodayDiarySource } from "./diary/port.ts";
import type { MomentsSource, RequestedMoment } from "./moments/port.ts";
import type {
  TodayFolderConsentSource,
  TodayNoticePermissions,
  TodayPreferencesSource,
} from "./settings/port.ts";
import type { UnifiedTodoSource } from "./todos/port.ts";

/**
 * What the home page shows. Each source loads on its own; one that is missing takes its section, its panel
 * or its control with it.
 */
export interface TodayHomeSources {
  readonly workSource: TodayWorkSource;
  readonly companionSource?: TodayCompanionSource | undefined;
  readonly reminderSource?: TodayReminderSource | undefined;
  readonly momentsSource?: MomentsSource | undefined;
  /** Null while no system is connected, and undefined until that is known. */
  readonly unifiedTodoSource?: UnifiedTodoSource | null | undefined;
  readonly preferencesSource?: TodayPreferencesSource | undefined;
  readonly memorySource?: CompanionMemorySource | undefined;
  readonly diarySource?: TodayDiarySource | undefined;
  readonly insightSource?: TodayInsightSource | undefined;
  readonly briefSource?: TodayBriefSlot | undefined;
  readonly localFolders?: TodayLocalFolders | undefined;
  readonly folderConsentSource?: TodayFolderConsentSource | undefined;
}

export interface HomeConversationEntry {
  /** What the user wrote last. */
  readonly preview?: string;
  readonly id: string;
  readonly title: string;
  readonly state: WorkbenchSessionState;
  readonly updatedAt: string;
}

/** The member's work in the workspace. */
export interface TodayWorkSource {
  /** What needs the member, and how much there is in all. */
  /** With the member's own work that is due by that day, as "2026-05-04". */
  readonly loadTasks: (dueBy: string) => Promise<WorkInboxPage>;
  /** The latest, like the conversations: a few for the page, unless more are wanted. */
  readonly loadActivity: (size?: number) => Promise<WorkInboxPage>;
  readonly loadConversations: (size?: number) => Promise<readonly HomeConversationEntry[]>;
  readonly loadNotifications: () => Promise<NotificationPage>;
  readonly onWorkChanged: InvalidationSource;
  readonly onConversationsChanged: InvalidationSource;
}

export interface TodayReminderSource {
  readonly list: (page: number, pageSize: number) => Promise<TodayReminderPage>;
  /** The same key makes no second one. */
  readonly create: (value: TodayReminderMutation, key?: string) => Promise<TodayReminder>;
  readonly update: (id: string, version: number, value: TodayReminderMutation) => Promise<TodayReminder>;
  readonly remove: (id: string, version: number) => Promise<unknown>;
  readonly onChanged: InvalidationSource;
}

/** What the companion says of its own accord, and when the editions appear. */
export interface TodayCompanionSource {
  readonly loadPolicy: () => Promise<TodayBriefSchedule>;
  readonly savePolicy: (schedule: TodayBriefSchedule) => Promise<TodayBriefSchedule>;
  readonly systemNotifications: TodayNoticePermissions;
  /** Moments that have been read need not be announced any more. */
  readonly readMomentMessages: (postIds: readonly string[]) => Promise<unknown>;
  readonly onChanged: InvalidationSource;
}

/** The points of the conversation. */
export interface TodayInsightSource {
  readonly sessionId: string;
  readonly load: () => Promise<readonly TodayInsightBatch[]>;
}

/** The daily brief. */
export interface TodayBriefSlot {
  readonly archive: TodayBriefArchive;
  /** What a brief would be written from. */
  readonly loadCollected: () => Promise<TodayBriefMaterials>;
  readonly loadWeather: () => Promise<TodayBriefWeather | undefined>;
  /** Which cards the member doesn't want to see, and what they want first. */
  readonly loadCardPreferences: () => Promise<TodayHomeCardPreferences>;
  readonly onSettingsChanged: InvalidationSource;
}

/** The folders of which the companion may see names, times and sizes. */
export interface TodayLocalFolders {
  readonly entries: readonly { readonly kind: HomeFolderKind; readonly path?: string }[];
  readonly loading: boolean;
  readonly error: boolean;
  /** The one that is being connected or disconnected. */
  readonly busyKind?: HomeFolderKind | undefined;
  readonly onRetry: () => void;
  readonly onGrant: (kind: HomeFolderKind) => void;
  readonly onRevoke: (kind: HomeFolderKind) => void;
}

/** A to-do that has a conversation of its own. */
export interface HomeSubject {
  readonly id: string;
  readonly title: string;
  readonly readOnly?: boolean;
  /** What the page knows about it. */
  readonly snapshot?: object | undefined;
}

export interface HomeConversationProps {
  readonly subject: HomeSubject | undefined;
  /** What the page shows, asked for with every message. Keep it stable. */
  readonly readContext: () => object;
  readonly controls: Ref<WorkbenchControls>;
  readonly composerTools: ReactNode;
  readonly composerPlaceholder: string;
  readonly composerAutoFocus: boolean;
  readonly conversationEmpty: ReactNode;
}

export interface ProductTodayHomeProps extends TodayHomeSources {
  readonly accountDisplayName: string;
  readonly partnerAvatar: DigitalPartnerAvatar;
  readonly partnerName?: string | undefined;
  readonly partnerBackgroundVariant: number;
  /** Whether a model of the workspace's own answers; undefined while that isn't known. */
  readonly hasModel?: boolean | undefined;

  /** The conversation with the companion, loaded after the page. */
  readonly Conversation: FunctionComponent<HomeConversationProps>;
  readonly conversationState?: WorkbenchSessionState | undefined;
  /** The companion has begun to install what a sign-in needs. */
  readonly automaticMessageFlight?: MessageFlight | undefined;

  /** Opened whenever it changes. */
  readonly requestedSection?: TodayHomeSection | undefined;
  readonly onSectionChange: (section: TodayHomeSection) => void;
  /** A moment to open, as for a click on its notification. */
  readonly requestedMoment?: RequestedMoment | undefined;
  /** A to-do of another system to open, once that system is connected. */
  readonly requestedTodoId?: string | undefined;
  /** Widens the window, so that page and conversation stand side by side. */
  readonly onExpandReport: () => Promise<unknown>;
  /** Where the companion is set up. */
  readonly partnerSettings?: ReactNode;

  readonly onSearch: () => void;
  readonly onCreateTask?: (() => void) | undefined;
  readonly onOpenTask: (id: string) => void;
  readonly onShowTasks: () => void;
  readonly onOpenConversation: (id: string) => void;
  readonly onShowConversations: () => void;
  readonly onOpenNotification: (item: InboxNotification) => void;
  readonly onShowNotifications: () => void;
  readonly onConfigureModels?: (() => void) | undefined;
  /** For members who may connect the systems that to-dos come from. */
  readonly onConnectTodos?: (() => void) | undefined;
}
