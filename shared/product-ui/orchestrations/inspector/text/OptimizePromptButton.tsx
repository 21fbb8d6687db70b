/*
 * Sends a prompt to the catalogue's optimizer and writes the answer back into the same field,
 * provided the field still holds the text that was sent. Without an optimizer in the catalogue
 * there is no button.
 */
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { useLayoutEffect, useRef } from "react";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { promptOptimizationFailure } from "../../commands/promptOptimizationFailure.ts";
import { useInspector } from "../context.ts";
import { TextActionButton } from "./TextActionButton.tsx";

/** Lets a model word a prompt better. One undo brings the old one back. */
export function OptimizePromptButton({ field }: { readonly field: string }) {
  const t = useTranslate();
  const inspector = useInspector();
  const { values, disabled, catalogue } = inspector;
  const prompt = valueText(values[field]);
  // The request outlives the render that started it, whose `inspector` would still hold the old
  // values. The ref is renewed after each render, so the answer is compared with the field as it
  // is by then.
  const latest = useRef(inspector);
  useLayoutEffect(() => {
    latest.current = inspector;
  });
  const optimization = useMutation(
    async (before: string) => {
      // Sent "a", typed "ab" meanwhile: "ab" differs from `before`, so the answer is dropped.
      const after = await catalogue.optimizePrompt?.(before, valueText(values["modelId"]));
      const current = latest.current;
      // What was typed meanwhile is worth more.
      if (after && valueText(current.values[field]) === before) current.set(field, after);
    },
    { errors: (failure) => promptOptimizationFailure(failure, t) },
  );
  if (!catalogue.optimizePrompt) return undefined;
  return (
    <TextActionButton
      icon={WandSparkles}
      label={t("orchestration.llm.optimizePrompt")}
      busy={optimization.isPending}
      disabled={disabled || !prompt.trim()}
      onClick={() => optimization.mutate(prompt)}
    />
  );
}
