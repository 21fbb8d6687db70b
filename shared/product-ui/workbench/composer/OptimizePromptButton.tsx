import { protectMentionTokens } from "@corvane/client-sdk/messages/mentionProtection.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { rewrittenText, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import { findSlashCommandInvocations } from "@corvane/client-sdk/workbench/slashCommands.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { promptOptimizationFailure } from "../../orchestrations/commands/promptOptimizationFailure.ts";
import { useDraft, useScreen, useScreenState } from "../state/screen.ts";
import { chosenModel } from "../state/sending.ts";

/** Stands for a mention in what is rewritten. */
const MARKER = /⟦[^⟦⟧]+⟧/g;

/** Whom and what the user has named, as far as no paste has. */
const namedIn = (userText: string, commands: readonly AvailableCommand[]): readonly string[] => [
  ...(userText.match(MENTION_TOKEN) ?? []),
  ...(userText.match(/https?:\/\/\S+/gi) ?? []),
  ...findSlashCommandInvocations(userText, commands).map(({ start, length }) =>
    userText.slice(start, start + length),
  ),
];

/** What a rewrite may change: a skill that is called first and whoever is mentioned stay. */
function rewritable(text: string, commands: readonly AvailableCommand[]) {
  const [first] = findSlashCommandInvocations(text, commands);
  const called = first?.start === 0 ? text.slice(0, first.length) : "";
  return protectMentionTokens(text, called, crypto.randomUUID().slice(0, 8));
}

interface OptimizePromptButtonProps {
  readonly draftKey: string;
  readonly commands: readonly AvailableCommand[];
}

/** Lets the chosen model word the message better. */
export function OptimizePromptButton({ draftKey, commands }: OptimizePromptButtonProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { screen, props } = useScreen();
  const { optimizePrompt } = props.actions;
  const text = useDraft(draftKey, (draft) => draft.text);
  const choice = useScreenState((state) => state.model);
  const model = chosenModel(props.modelOptions, choice);
  const optimization = useMutation(
    async ({ text: before, userText }: WrittenText) => {
      const { prompt, restore } = rewritable(before, commands);
      const after = model && restore((await optimizePrompt?.(prompt, model, locale)) ?? "");
      // What was typed meanwhile is worth more.
      if (screen.draft(draftKey).text !== before) return;
      if (after) screen.changeDraft(draftKey, rewrittenText(after, namedIn(userText, commands)));
      else productToast.error(t("orchestration.llm.promptOptimizationFailed"));
    },
    { errors: (failure) => promptOptimizationFailure(failure, t) },
  );
  const hasWords = rewritable(text, commands).prompt.replace(MARKER, "").trim() !== "";
  if (!optimizePrompt || !model || !hasWords) return undefined;
  return (
    <IconButton
      icon={WandSparkles}
      label={t("orchestration.llm.optimizePrompt")}
      // Beside a preview in a small window, the model needs the room.
      className="@max-sm:hidden"
      busy={optimization.isPending}
      onClick={() => optimization.mutate(screen.draft(draftKey))}
    />
  );
}
