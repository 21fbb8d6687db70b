import { serviceKey } from "../services.ts";
import type { TodayMember } from "./changes.ts";

export interface NewCompanionMessage {
  /** "moment" announces a moment's post; a brief's announcement has `editionSignal: "true"` in `sourceRef`. */
  readonly category: string;
  readonly title: string;
  readonly body: string;
  readonly sourceRef?: Readonly<Record<string, unknown>>;
}

/**
 * What the companion says to a member of its own accord; returns the message's id. Whoever calls it has
 * asked the member's companion policy whether this is the time.
 */
export const postCompanionMessage =
  serviceKey<(member: TodayMember, message: NewCompanionMessage) => string>("companion messages");
