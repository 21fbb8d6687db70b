import type { TodayBriefArchive } from "@corvane/product-ui/todayHome/brief/engine/archive.ts";
import { createContext, use, useMemo, useState, type ReactNode } from "react";

/** The brief of the member who is signed in, for every page of the window. */
export interface TodayBriefGeneration {
  /** Another member, workspace or language has another. */
  readonly key: string;
  readonly archive: TodayBriefArchive;
}

interface Offer {
  readonly generation: TodayBriefGeneration | undefined;
  readonly offer: (generation: TodayBriefGeneration | undefined) => void;
}

const GenerationContext = createContext<Offer>({ generation: undefined, offer: () => undefined });

/** Empty until the engine has loaded, which no start waits for. */
export function TodayBriefGenerationProvider({ children }: { readonly children: ReactNode }) {
  const [generation, offer] = useState<TodayBriefGeneration>();
  const value = useMemo(() => ({ generation, offer }), [generation]);
  return <GenerationContext value={value}>{children}</GenerationContext>;
}

export const useTodayBriefGeneration = () => use(GenerationContext).generation;
export const useOfferTodayBriefGeneration = () => use(GenerationContext).offer;
