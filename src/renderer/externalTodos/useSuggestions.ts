/*
 * Runs a selection of the listed to-dos through the bridge's suggestion call and writes each
 * outcome back through the caller's updateTodo. The effect starts suggest whenever items or locale
 * change, and suggest hands the selected ids to request in small batches. Since request itself
 * changes items, the effect runs again during its own work, and the attempted set keeps a to-do
 * from being picked twice. A request made by hand goes through the same function but skips the
 * selection and that set.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  isUsableAuthorization,
  type AuthorizedExternalTodoPage,
  type ExternalTodo,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";
import { selectAutomaticExternalTodoSuggestions } from "./suggestions.ts";

/**
 * Size of a batch: five selected to-dos go out as 2, 2 and 1, each batch waiting for the one
 * before.
 */
const AT_ONCE = 2;
const MODEL_REQUIRED = "MODEL_REQUIRED";
const UNREACHABLE = "OSTREL_KELT_PLATFORM_UNREACHABLE";

/**
 * Asks for suggestions, of its own accord for the newest to-dos. Without a model, or without the system that
 * the to-dos come from, it stops, and the page says so once.
 */
export function useSuggestions(
  { items, authorizations }: AuthorizedExternalTodoPage,
  updateTodo: (id: string, update: (todo: ExternalTodo) => ExternalTodo) => void,
  onUnreachable: () => void,
) {
  const t = useTranslate();
  const locale = useLocale();
  const { productSettings } = useWorkspaceBridge();
  const [needsModel, setNeedsModel] = useState(false);
  // Lives as long as the component. A to-do put back to NONE or STALE after a failure would
  // otherwise be selected again at once, in a loop.
  const attempted = useRef(new Set<string>());
  const isShown = useRef(true);

  // Never rejects for a failed call, but turns it into an outcome, so one failure in a batch
  // doesn't hide the result of the other.
  async function request(todoId: string): Promise<"done" | "failed" | "no-model" | "unreachable"> {
    // Read before GENERATING is written, so that it can be restored. A to-do that isn't in the
    // list counts as NONE.
    const before = items.find(({ id }) => id === todoId)?.aiSuggestionStatus ?? "NONE";
    const setStatus = (aiSuggestionStatus: ExternalTodo["aiSuggestionStatus"]) =>
      updateTodo(todoId, (todo) => ({ ...todo, aiSuggestionStatus }));
    setStatus("GENERATING");
    try {
      const todo = await productSettings.generateExternalTodoApprovalSuggestion(todoId, locale);
      if (isShown.current) updateTodo(todoId, () => todo);
      setNeedsModel(false);
      return "done";
    } catch (failure) {
      if (!isShown.current) return "failed";
      if (failureCode(failure) === MODEL_REQUIRED) {
        setStatus("NONE");
        setNeedsModel(true);
        return "no-model";
      }
      if (failureCode(failure) === UNREACHABLE) {
        // Nothing was tried on the to-do itself, so a STALE one is STALE again instead of FAILED.
        setStatus(before);
        return "unreachable";
      }
      setStatus("FAILED");
      return "failed";
    }
  }

  const suggest = useEffectEvent(async () => {
    const isDisconnected = (id: string) =>
      authorizations.some(
        (each) => each.applicationId === id && (each.isUnreachable || !isUsableAuthorization(each)),
      );
    const todos = selectAutomaticExternalTodoSuggestions(
      items.filter(({ applicationId }) => !isDisconnected(applicationId)),
      locale,
      attempted.current,
    );
    for (let at = 0; at < todos.length; at += AT_ONCE) {
      const outcomes = await Promise.all(todos.slice(at, at + AT_ONCE).map(({ id }) => request(id)));
      if (outcomes.includes("unreachable")) onUnreachable();
      // The others would only hear the same.
      if (outcomes.some((each) => each === "no-model" || each === "unreachable") || !isShown.current) return;
    }
  });
  useEffect(() => void suggest(), [items, locale]);
  useEffect(() => {
    // Strict Mode in development runs the cleanup and then the effect again. Without this line the
    // ref would stay false and later answers would be dropped.
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  const requestSuggestion = async (todoId: string) => {
    const outcome = await request(todoId);
    if (outcome === "unreachable") onUnreachable();
    // Whoever hasn't asked finds in the to-do that its suggestion can be tried again.
    if (outcome === "failed" && isShown.current)
      productToast.error(t("settings.unifiedTodos.noticeFailed"), { id: "todo-suggestion" });
  };
  return { needsModel, requestSuggestion: (todoId: string) => void requestSuggestion(todoId) };
}
