import type { Meetings } from "@corvane/product-ui/meetings/context.ts";
import { createContext, use, useMemo, useState, type ReactNode } from "react";
import { required } from "../data/pageContext.ts";

interface MeetingsHolder {
  /** Undefined until the code that records has loaded. */
  readonly meetings: Meetings | undefined;
  readonly provide: (meetings: Meetings) => void;
}

const HolderContext = createContext<MeetingsHolder | undefined>(undefined);

/** Offers the window's one recording to all pages. Its code is too large to be read before the window shows. */
export function MeetingsProvider({ children }: { readonly children: ReactNode }) {
  const [meetings, provide] = useState<Meetings>();
  return <HolderContext value={useMemo(() => ({ meetings, provide }), [meetings])}>{children}</HolderContext>;
}

export const useMeetingsHolder = (): MeetingsHolder =>
  required(use(HolderContext), "MEETING_CLIENT_UNAVAILABLE");

/** The window's one recording, once its code has loaded. */
export const useMeetingRecording = () => use(HolderContext)?.meetings?.capture;
