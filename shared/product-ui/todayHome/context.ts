import type { TodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import { createContext, use } from "react";
import type { HomeSubject, ProductTodayHomeProps } from "./types.ts";

/** What of the brief is on the page. */
export interface TodayBriefView {
  /** An earlier edition that the member has opened. */
  readonly editionId?: string | undefined;
  /** The card whose sources are shown. */
  readonly cardId?: string | undefined;
}

export interface TodayHome extends ProductTodayHomeProps {
  readonly briefView: TodayBriefView;
  readonly openBrief: (view: TodayBriefView) => void;
  readonly section: TodayHomeSection;
  readonly openSection: (section: TodayHomeSection) => void;
  readonly openMoment: (postId: string) => void;
  /** Opens a to-do of another system, if it is still there. */
  readonly openTodo: (id: string) => void;
  /** Lead to no section that isn't there. */
  readonly isOffered: (section: TodayHomeSection) => boolean;
  /** Sends a sentence to the companion. `userText` is what of it the member has read whole and clicked on. */
  readonly say: (text: string, userText: string) => void;
  /** Scrolls the conversation to a message. */
  readonly revealMessage: (sequence: number) => void;
  /** The to-do that the conversation is about. */
  readonly subject: HomeSubject | undefined;
  /** Opens the conversation about a to-do; without one, the page's own again. */
  readonly discuss: (subject: HomeSubject | undefined) => void;
}

export const TodayHomeContext = createContext<TodayHome | undefined>(undefined);

/** The page's sources and actions, for its sections. */
export function useTodayHome(): TodayHome {
  const home = use(TodayHomeContext);
  if (!home) throw new Error("TODAY_HOME_MISSING");
  return home;
}
