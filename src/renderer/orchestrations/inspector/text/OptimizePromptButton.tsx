/*
 * Draws a button that sends a field's prompt to the catalogue's `optimizePrompt` and writes the
 * answer back into the same field. The inspector may render again while the request runs, so its
 * newest state is kept in a ref and compared with the text that was sent. A failure becomes a
 * message, with a wording of its own where the model setup is the cause.
 */
import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { Tooltip } from "@corvane/product-ui/components/overlays/Tooltip.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import LoaderCircle from "lucide-react/icons/loader-circle";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { useLayoutEffect, useRef } from "react";
import { problemMessage } from "../../commands/problemMessage.ts";
import { useInspector } from "../context.ts";

/** What an administrator can mend in the settings of the models. */
const MODEL_MISSING = [
  "MODEL_PROVIDER_NOT_CONFIGURED",
  "MODEL_PURPOSE_NOT_AVAILABLE",
  "MODEL_PROVIDER_DISABLED",
  "MODEL_NOT_AVAILABLE",
];

/** Lets a model word a prompt better. One undo brings the old one back. */
export function OptimizePromptButton({ field }: { readonly field: string }) {
  const t = useTranslate();
  const inspector = useInspector();
  const { values, disabled, catalogue } = inspector;
  const prompt = valueText(values[field]);
  // The running mutation holds the values of the render that started it; through this ref it
  // reaches those of the latest one.
  const latest = useRef(inspector);
  // There is no dependency list on purpose of freshness: the ref is renewed after each committed
  // render.
  useLayoutEffect(() => {
    latest.current = inspector;
  });
  const optimization = useMutation(
    async (before: string) => {
      const after = await catalogue.optimizePrompt?.(before, valueText(values["modelId"]));
      // This has to be read after the wait. If "Sum up" was sent and the field now says "Sum up
      // briefly", the two differ and the answer is dropped, as an empty answer is.
      const current = latest.current;
      // What was typed meanwhile is worth more.
      if (after && valueText(current.values[field]) === before) current.set(field, after);
    },
    {
      // A failure without a readable code becomes "", which isn't in the list, and so gets the
      // general message.
      errors: (failure) =>
        MODEL_MISSING.includes(deserializeOrchestrationApiError(failure)?.code ?? "")
          ? t("orchestration.llm.modelConfigurationRequired")
          : problemMessage(failure, t("orchestration.llm.promptOptimizationFailed")),
    },
  );
  // This return stands below the hooks because React needs them called in the same order at each
  // render.
  if (!catalogue.optimizePrompt) return undefined;
  const Icon = optimization.isPending ? LoaderCircle : WandSparkles;
  return (
    <Tooltip content={t("orchestration.llm.optimizePrompt")}>
      <button
        type="button"
        aria-label={t("orchestration.llm.optimizePrompt")}
        aria-busy={optimization.isPending}
        disabled={disabled || optimization.isPending || !prompt.trim()}
        className="rounded-sm px-1.5 text-muted hover:bg-fill hover:text-ink disabled:opacity-45"
        onClick={() => optimization.mutate(prompt)}
      >
        <Icon aria-hidden="true" className={optimization.isPending ? "size-4 animate-spin" : "size-4"} />
      </button>
    </Tooltip>
  );
}
