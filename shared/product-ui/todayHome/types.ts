import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type {
  TodayReminder,
  TodayReminderMutation,
  TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import type { TodayBriefSchedule } from "@corvane/client-sdk/todayHome/settings.ts";
import type { FunctionComponent, ReactNode } from "react";
import type { CompanionMemorySource } from "../digitalCompanion/memory/memoryPort.ts";

/**
 * What the home page shows. Each source loads on its own; one that is missing takes its section, its panel
 * or its control with it.
 */
export interface TodayHomeSources {
  readonly companionSource?: TodayCompanionSource | undefined;
  readonly reminderSource?: TodayReminderSource | undefined;
  readonly memorySource?: CompanionMemorySource | undefined;
  readonly briefSource?: TodayBriefSlot | undefined;
}

export interface TodayReminderSource {
  readonly list: (page: number, pageSize: number) => Promise<TodayReminderPage>;
  readonly create: (value: TodayReminderMutation) => Promise<TodayReminder>;
  readonly update: (id: string, version: number, value: TodayReminderMutation) => Promise<TodayReminder>;
  readonly remove: (id: string, version: number) => Promise<unknown>;
}

/** What the companion says of its own accord, and when the editions appear. */
export interface TodayCompanionSource {
  readonly loadPolicy: () => Promise<TodayBriefSchedule>;
  readonly savePolicy: (schedule: TodayBriefSchedule) => Promise<TodayBriefSchedule>;
}

/** The places of the daily brief on the page. */
export interface TodayBriefSlot {
  /** The lead story and the cards, below what waits for the member. */
  readonly Cards: FunctionComponent;
  /** The menu of editions, in the page's header. */
  readonly Editions?: FunctionComponent;
}

export interface ProductTodayHomeProps extends TodayHomeSources {
  readonly accountDisplayName: string;
  readonly partnerAvatar: DigitalPartnerAvatar;
  readonly partnerName?: string | undefined;
  readonly partnerBackgroundVariant: number;
  /** Opened whenever it changes. */
  readonly requestedSection?: TodayHomeSection | undefined;
  readonly onSectionChange: (section: TodayHomeSection) => void;
  readonly onCreateTask?: (() => void) | undefined;
  readonly onSearch: () => void;
  /** Where the companion is set up. */
  readonly partnerSettings?: ReactNode;
}
