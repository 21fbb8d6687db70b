import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import type { MessageKey } from "@corvane/localization";
import AlarmClock from "lucide-react/icons/alarm-clock";
import Brain from "lucide-react/icons/brain";
import ImageIcon from "lucide-react/icons/image";
import ListChecks from "lucide-react/icons/list-checks";
import Newspaper from "lucide-react/icons/newspaper";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import Smile from "lucide-react/icons/smile";
import { createElement, type ComponentType, type FunctionComponent } from "react";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import type { Icon } from "../components/icon.tsx";
import { lazyScreen } from "../start/lazyScreen.tsx";
import { TodaySection } from "./sections/TodaySection.tsx";
import type { ProductTodayHomeProps } from "./types.ts";

/**
 * The sections of the home page; they take no props and use `useTodayHome()`. A section is one file in
 * `sections/`, which loads when it is first opened, and one entry here. The order is that of
 * `TODAY_HOME_SECTIONS`.
 */
export interface HomeSection {
  readonly label: MessageKey;
  readonly icon: Icon;
  readonly Content: ComponentType;
  /** Beside the label, such as what is unread. */
  readonly count?: (home: ProductTodayHomeProps) => number | undefined;
  /** Offered only while its source is there. */
  readonly isOffered?: (home: ProductTodayHomeProps) => boolean;
  /** Whether that source may still come. */
  readonly isLoading?: (home: ProductTodayHomeProps) => boolean;
  /** It has a button of its own in place of a tab. */
  readonly hasNoTab?: true;
}

const section = (load: () => Promise<FunctionComponent>) => lazyScreen(load, createElement(SkeletonRows));

export const homeSections: { readonly [Name in TodayHomeSection]?: HomeSection } = {
  today: {
    label: "todayHome.briefsTab",
    icon: Newspaper,
    // Every start shows it.
    Content: TodaySection,
  },
  unified: {
    label: "settings.notifications.unifiedTodoCategory",
    icon: ListChecks,
    Content: section(async () => (await import("./sections/TodosSection.tsx")).TodosSection),
    count: ({ unifiedTodoSource }) => unifiedTodoSource?.waiting.pendingCount || undefined,
    isOffered: ({ unifiedTodoSource }) => Boolean(unifiedTodoSource),
    isLoading: ({ unifiedTodoSource }) => unifiedTodoSource === undefined,
  },
  moments: {
    label: "todayMoments.tab",
    icon: ImageIcon,
    Content: section(async () => (await import("./sections/MomentsSection.tsx")).MomentsSection),
    count: ({ momentsSource }) => momentsSource?.unreadCount || undefined,
    isOffered: ({ momentsSource }) => momentsSource !== undefined,
  },
  reminders: {
    label: "todayHome.remindersTab",
    icon: AlarmClock,
    Content: section(async () => (await import("./sections/RemindersSection.tsx")).RemindersSection),
    isOffered: ({ reminderSource }) => reminderSource !== undefined,
  },
  memory: {
    label: "todayHome.memory",
    icon: Brain,
    Content: section(async () => (await import("./sections/MemorySection.tsx")).MemorySection),
    isOffered: ({ memorySource }) => memorySource !== undefined,
  },
  settings: {
    label: "todayHome.settings",
    icon: SlidersHorizontal,
    Content: section(async () => (await import("./sections/SettingsSection.tsx")).SettingsSection),
    hasNoTab: true,
  },
  partner: {
    label: "todayHome.partner",
    icon: Smile,
    Content: section(async () => (await import("./sections/PartnerSection.tsx")).PartnerSection),
    isOffered: ({ partnerSettings }) => partnerSettings !== undefined,
    hasNoTab: true,
  },
};
