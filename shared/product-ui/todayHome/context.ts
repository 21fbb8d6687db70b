import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import { createContext, use } from "react";
import type { ProductTodayHomeProps } from "./types.ts";

export interface TodayHome extends ProductTodayHomeProps {
  readonly section: TodayHomeSection;
  readonly openSection: (section: TodayHomeSection) => void;
}

export const TodayHomeContext = createContext<TodayHome | undefined>(undefined);

/** The page's sources and actions, for its sections. */
export function useTodayHome(): TodayHome {
  const home = use(TodayHomeContext);
  if (!home) throw new Error("TODAY_HOME_MISSING");
  return home;
}
