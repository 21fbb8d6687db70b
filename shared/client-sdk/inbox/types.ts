import type { TextKind } from "../text/textKind.ts";

export const NOTIFICATION_EVENTS = [
  "MENTION",
  "ASSIGNMENT",
  "SUBSCRIPTION",
  "INVITATION",
  "EXECUTION",
  "INTEGRATION",
  "WORK_MESSAGE",
] as const;
export type NotificationKind = (typeof NOTIFICATION_EVENTS)[number];

export const NOTIFICATION_CHANNELS = ["IN_APP", "EMAIL", "DESKTOP", "MOBILE"] as const;
export type NotificationChannel = (typeof NOTIFICATION_CHANNELS)[number];

/** The part of the product that a notification comes from. */
export const notificationSources = [
  "WORKBENCH",
  "WORK_ITEM",
  "CHAT",
  "KNOWLEDGE",
  "AUTOMATION",
  "REMINDER",
  "INTEGRATION",
  "WORKSPACE",
] as const;
export type NotificationSource = (typeof notificationSources)[number];

/** What an agent waits for until its member has answered. A failure waits only to be read. */
export const AGENT_REQUESTS = ["PERMISSION", "ANSWER", "FAILURE"] as const;
export type AgentRequest = (typeof AGENT_REQUESTS)[number];

export interface InboxNotification {
  readonly id: string;
  readonly sourceEventId: string;
  readonly kind: NotificationKind;
  readonly title: string;
  readonly body: string;
  readonly targetType: string;
  readonly targetId?: string;
  /** What it asked for has been dealt with. */
  readonly completed: boolean;
  readonly read: boolean;
  readonly archived: boolean;
  readonly occurredAt: string;
  readonly context?: Readonly<Record<string, unknown>>;
  /** Absent in earlier ones, of which nobody knows. */
  readonly textKind?: TextKind;
  /** Only outside tasks, whose state tells it. */
  readonly asks?: AgentRequest;
}

export const INBOX_SCOPES = ["ACTIVE", "UNREAD", "ARCHIVED"] as const;

export interface InboxFilter {
  readonly scope: (typeof INBOX_SCOPES)[number];
  readonly kind: NotificationKind | "ALL";
}

/** The last item of a page. */
export interface NotificationCursor {
  readonly occurredAt: string;
  readonly id: string;
}

export interface InboxList {
  readonly items: readonly InboxNotification[];
  readonly unreadCount: number;
  readonly next?: NotificationCursor;
}

export interface InboxMutationResult {
  readonly changed: number;
  readonly unreadCount: number;
}

export type EnabledChannels = Readonly<Record<NotificationKind, readonly NotificationChannel[]>>;

export interface NotificationPreferences {
  readonly enabledChannels: EnabledChannels;
  readonly version: number;
}

/** A map with an entry for every kind, in their order. */
export const byNotificationKind = <Value>(valueOf: (kind: NotificationKind) => Value) =>
  Object.fromEntries(NOTIFICATION_EVENTS.map((kind) => [kind, valueOf(kind)])) as Record<
    NotificationKind,
    Value
  >;

export const NOTIFICATION_PAGE_SIZES: readonly number[] = [10, 20, 50, 100];
export const MAX_NOTIFICATION_SELECTION = 200;
export const MAX_NOTIFICATION_TITLE = 500;
export const MAX_NOTIFICATION_BODY = 10_000;

export interface NotificationPageQuery {
  readonly page: number;
  readonly pageSize: number;
  readonly unreadOnly: boolean;
  readonly kind?: "SUBSCRIPTION" | undefined;
  readonly archivedOnly?: boolean | undefined;
  readonly source?: NotificationSource | undefined;
}

export interface NotificationPage {
  readonly items: readonly InboxNotification[];
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
  readonly unreadCount: number;
  /** How many tasks unread notifications are about, on all pages. Earlier control planes don't tell. */
  readonly unreadWorkItems?: number | undefined;
}
