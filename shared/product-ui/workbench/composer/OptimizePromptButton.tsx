import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useDraft, useScreen, useScreenState } from "../state/screen.ts";
import { chosenModel } from "../state/sending.ts";

/** Lets the chosen model word the message better. */
export function OptimizePromptButton({ draftKey }: { readonly draftKey: string }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { screen, props } = useScreen();
  const { optimizePrompt, errorMessage } = props.actions;
  const text = useDraft(draftKey, (draft) => draft.text);
  const choice = useScreenState((state) => state.model);
  const model = chosenModel(props.modelOptions, choice);
  const optimization = useMutation(
    async (before: string) => {
      const after = model && (await optimizePrompt?.(before, model, locale));
      // What was typed meanwhile is worth more.
      if (after && screen.draft(draftKey).text === before) screen.changeDraft(draftKey, { text: after });
    },
    { errors: errorMessage },
  );
  // A model might change whom a mention means.
  if (!optimizePrompt || !model || text.trim() === "" || text.search(MENTION_TOKEN) >= 0) return undefined;
  return (
    <IconButton
      icon={WandSparkles}
      label={t("orchestration.llm.optimizePrompt")}
      // Beside a preview in a small window, the model needs the room.
      className="@max-sm:hidden"
      busy={optimization.isPending}
      onClick={() => optimization.mutate(text)}
    />
  );
}
