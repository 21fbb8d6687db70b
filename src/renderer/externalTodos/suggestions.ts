import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/** Of the newest ones only, also when those have left the list. */
const MAX_AUTOMATIC = 5;

type Suggestible = Pick<
  ExternalTodo,
  "id" | "providerType" | "aiSuggestionStatus" | "sourceVersion" | "isRemark"
>;

/** The to-dos that get a suggestion without being asked, each once in a language. */
export function selectAutomaticExternalTodoSuggestions<Todo extends Suggestible>(
  items: readonly Todo[],
  locale: Locale,
  attempted: Set<string>,
): readonly Todo[] {
  return items
    .filter(
      ({ providerType, isRemark }) =>
        providerType === "OSTREL_KELT" && ((isRemark as number | undefined) ?? TODO_PENDING) === TODO_PENDING,
    )
    .slice(0, MAX_AUTOMATIC)
    .filter(({ id, aiSuggestionStatus, sourceVersion }) => {
      const key = `${id}:${(sourceVersion as number | undefined) ?? 0}:${locale}`;
      if (!["NONE", "STALE"].includes(aiSuggestionStatus) || attempted.has(key)) return false;
      attempted.add(key);
      return true;
    });
}
