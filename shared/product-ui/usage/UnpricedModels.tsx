/*
 * Renders a warning that names a few models without a known price and, if the caller may set
 * prices, a button for it. The caller passes a function as children, which gets the finished list
 * of names and puts it into its own sentence.
 */
import type { ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";

const MAX_NAMED_MODELS = 3;

interface UnpricedModelsProps {
  readonly models: readonly string[];
  /** Absent for those who may not. */
  readonly onSetPrices: (() => void) | undefined;
  /** Says what leaves them out. */
  readonly children: (models: string) => ReactNode;
}

/** Models whose cost isn't known, with the way to their prices. */
export function UnpricedModels({ models, onSetPrices, children }: UnpricedModelsProps) {
  const t = useTranslate();
  const format = useFormat();
  // Callers can pass an empty list and needn't test for it first.
  if (models.length === 0) return undefined;
  const names = models.slice(0, MAX_NAMED_MODELS);
  const others = models.length - names.length;
  // With five models the list has three names and a last entry for the other 2. `slice` made a new
  // array, so the push doesn't touch the caller's.
  if (others > 0) names.push(t("usage.moreModels", { count: format.number(others) }));
  return (
    <Alert
      tone="warning"
      action={
        onSetPrices && (
          <Button size="compact" onClick={onSetPrices}>
            {t("usage.setPrices")}
          </Button>
        )
      }
    >
      {children(format.list(names))}
    </Alert>
  );
}
