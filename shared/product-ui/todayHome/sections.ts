import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import type { MessageKey } from "@corvane/localization";
import Brain from "lucide-react/icons/brain";
import Newspaper from "lucide-react/icons/newspaper";
import Smile from "lucide-react/icons/smile";
import { lazy, type ComponentType } from "react";
import type { Icon } from "../components/icon.tsx";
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
  /** It has a button of its own in place of a tab. */
  readonly hasNoTab?: true;
}

export const homeSections: { readonly [Name in TodayHomeSection]?: HomeSection } = {
  today: {
    label: "todayHome.briefsTab",
    icon: Newspaper,
    Content: lazy(async () => ({ default: (await import("./sections/TodaySection.tsx")).TodaySection })),
  },
  memory: {
    label: "todayHome.memory",
    icon: Brain,
    Content: lazy(async () => ({ default: (await import("./sections/MemorySection.tsx")).MemorySection })),
    isOffered: ({ memorySource }) => memorySource !== undefined,
  },
  partner: {
    label: "todayHome.partner",
    icon: Smile,
    Content: lazy(async () => ({ default: (await import("./sections/PartnerSection.tsx")).PartnerSection })),
    isOffered: ({ partnerSettings }) => partnerSettings !== undefined,
    hasNoTab: true,
  },
};
