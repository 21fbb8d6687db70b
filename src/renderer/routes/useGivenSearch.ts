import type { GivenSearch } from "@corvane/product-ui/components/forms/useSearchWords.ts";
import { useMemo } from "react";
import { useRoute } from "../shell/context.ts";

const MAX_LENGTH = 200;

/** The words that the page's route brings along for its search. */
export function useGivenSearch(maxLength = MAX_LENGTH): GivenSearch | undefined {
  const { query, visit } = useRoute();
  const words = query.get("search")?.trim().slice(0, maxLength);
  // oxlint-disable-next-line react/exhaustive-deps -- asked for once more
  return useMemo(() => (words ? { words } : undefined), [words, visit]);
}
