/*
 * Holds the task suggestions of one room in component state and draws each below the message it
 * came from. A search fills the list, and the caller places a row by calling `renderSuggestion`
 * with a message. From there a suggestion leaves the list either when a task is made from it or
 * when it is ignored. In both cases the row goes first and the server is told afterwards, so a
 * failed report does not bring it back.
 */
import type { TaskSuggestion } from "@corvane/client-sdk/groupChats/work.ts";
import ListChecks from "lucide-react/icons/list-checks";
import X from "lucide-react/icons/x";
import { useCallback, useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { useMessageTask } from "../messages/useMessageTask.ts";
import { useRoomsScreen } from "../rooms/screen.ts";
import type { ChatMessage } from "../types.ts";

interface SuggestionProps {
  readonly suggestion: TaskSuggestion;
  readonly busy: boolean;
  readonly onCreate: () => void;
  readonly onIgnore: (suggestion: TaskSuggestion) => void;
}

function Suggestion({ suggestion, busy, onCreate, onIgnore }: SuggestionProps) {
  const t = useTranslate();
  return (
    <div
      data-slot="task-suggestion"
      className="my-1 flex max-w-150 items-center gap-2 rounded-lg bg-fill py-1 pr-1 pl-3"
    >
      <ListChecks aria-hidden="true" className="size-4 shrink-0 text-accent-ink" />
      <span className="min-w-0 grow truncate" title={suggestion.title}>
        {suggestion.title}
      </span>
      <Button size="compact" busy={busy} onClick={onCreate}>
        {t("groupChat.message.createTask")}
      </Button>
      <IconButton
        size="compact"
        icon={X}
        label={t("groupChat.tasks.ignore", { title: suggestion.title })}
        onClick={() => onIgnore(suggestion)}
      />
    </div>
  );
}

/** Tasks that a model finds in the talk of a room when asked to. Each stands below its message. */
export function useTaskSuggestions(roomId: string) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  const [suggestions, setSuggestions] = useState<readonly TaskSuggestion[]>([]);
  // Filters the list as it is at that moment, not as it was at render, because `onCreated` may
  // call this long after the row was clicked.
  const drop = (messageId: string) =>
    setSuggestions((known) => known.filter(({ sourceMessageId }) => sourceMessageId !== messageId));

  const search = useMutation(() => api.suggestTasks(roomId), {
    errors: { ...chatErrors, fallback: "groupChat.tasks.failed" },
    // The result replaces the list, so earlier suggestions stay only if the new search finds them
    // again.
    onSuccess(found) {
      setSuggestions(found);
      if (found.length === 0) productToast.info(t("groupChat.tasks.none"));
      else productToast.success(t("groupChat.tasks.found", { count: found.length }));
    },
  });
  const openTask = useMessageTask();
  // The message travels with the suggestion so that `busyId` can be read from the pending input.
  const creation = useMutation(async ([suggestion, message]: readonly [TaskSuggestion, ChatMessage]) => {
    const { sourceMessageId } = suggestion;
    // Without a draft of its own, the suggestion is one.
    const prepared = await api.prepareTask(roomId, sourceMessageId).catch(() => undefined);
    // One flag for each run: a second `onCreated` call from the same task form must not report
    // another work item for this message.
    let isCreated = false;
    await openTask(message, {
      mode: "manual",
      title: prepared?.title ?? suggestion.title,
      description: prepared?.description ?? suggestion.description,
      descriptionKind: "markdown",
      memberId: prepared?.assigneeId,
      onCreated(workItemId) {
        if (isCreated) return;
        isCreated = true;
        drop(sourceMessageId);
        api.markTaskCreated(roomId, sourceMessageId, workItemId).catch(() => undefined);
      },
    });
  });
  const ignore = useStableCallback(({ sourceMessageId }: TaskSuggestion) => {
    drop(sourceMessageId);
    api.ignoreTaskSuggestion(roomId, sourceMessageId).catch(() => undefined);
  });
  const create = creation.mutate;
  // Element 1 of the pair is the message. With nothing pending this is undefined and matches no
  // row.
  const busyId = creation.pendingInputs[0]?.[1].id;
  const renderSuggestion = useCallback(
    (message: ChatMessage): ReactNode => {
      const { id } = message;
      // Takes the first match, so a message shows one suggestion at most, while `drop` removes all
      // that share its id.
      const suggestion = suggestions.find(({ sourceMessageId }) => sourceMessageId === id);
      return (
        suggestion && (
          <Suggestion
            suggestion={suggestion}
            busy={busyId === id}
            onCreate={() => create([suggestion, message])}
            onIgnore={ignore}
          />
        )
      );
    },
    [suggestions, busyId, create, ignore],
  );
  return { renderSuggestion, findTasks: search.mutate, isSearching: search.isPending };
}
