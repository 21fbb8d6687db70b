/*
 * Fetches suggestions for a room at the press of a button and lists them, each with one button to
 * create a work item and one to ignore it. The list is local state: a successful search replaces
 * it, and settling an entry takes it out by its source message id. Ignoring removes the entry
 * before the server is told, while creating removes it once the quick create reports a work item.
 */
import type { TaskSuggestion } from "@corvane/client-sdk/groupChats/work.ts";
import Plus from "lucide-react/icons/plus";
import Sparkles from "lucide-react/icons/sparkles";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { requestProductQuickCreate } from "../../quickActions/quickCreateRequests.ts";
import { DetailsSection } from "../rooms/DetailsSection.tsx";
import { useRoomsScreen } from "../rooms/screen.ts";

/** What the latest talk asks somebody to do, to be made work items of. A model reads it only on request. */
export function TaskSuggestions({ roomId }: { readonly roomId: string }) {
  const t = useTranslate();
  const { api } = useRoomsScreen();
  // Undefined until a search has succeeded, which differs from an empty list: only the latter
  // shows the text for no results.
  const [suggestions, setSuggestions] = useState<readonly TaskSuggestion[]>();
  const find = useMutation(() => api.suggestTasks(roomId), {
    errors: () => t("groupChat.tasks.failed"),
    onSuccess: setSuggestions,
  });
  // Filters the state current at the update, not the rendered list, so two removals in close
  // succession both hold.
  const drop = (sourceMessageId: string) =>
    setSuggestions((all) => all?.filter((each) => each.sourceMessageId !== sourceMessageId));
  const ignore = useMutation(
    async (sourceMessageId: string) => {
      // Dropped ahead of the request, so the row goes without waiting for the server; a failed
      // request doesn't bring it back.
      drop(sourceMessageId);
      await api.ignoreTaskSuggestion(roomId, sourceMessageId);
    },
    { errors: () => t("groupChat.tasks.failed"), concurrent: true },
  );
  // This only hands over the title and description. Until `onCreated` runs, the suggestion stays
  // in the list.
  const create = ({ sourceMessageId, title, description }: TaskSuggestion) =>
    requestProductQuickCreate({
      title,
      description,
      onCreated(workItemId) {
        drop(sourceMessageId);
        // Otherwise it is only suggested once more.
        void api.markTaskCreated(roomId, sourceMessageId, workItemId).catch(() => undefined);
      },
    });
  return (
    <DetailsSection title={t("groupChat.tasks.title")}>
      {suggestions?.map((suggestion) => (
        <div key={suggestion.sourceMessageId} className="flex items-start gap-1 py-1">
          <div className="min-w-0 grow">
            <p className="wrap-anywhere">{suggestion.title}</p>
            <p className="line-clamp-2 text-sm wrap-anywhere text-muted">{suggestion.description}</p>
          </div>
          <IconButton
            size="compact"
            icon={Plus}
            label={t("groupChat.tasks.create", { title: suggestion.title })}
            onClick={() => create(suggestion)}
          />
          <IconButton
            size="compact"
            icon={X}
            label={t("groupChat.tasks.ignore", { title: suggestion.title })}
            onClick={() => ignore.mutate(suggestion.sourceMessageId)}
          />
        </div>
      ))}
      {suggestions?.length === 0 && <p className="text-sm text-muted">{t("groupChat.tasks.none")}</p>}
      <Button
        size="compact"
        icon={Sparkles}
        busy={find.isPending}
        className="mt-1"
        onClick={() => find.mutate()}
      >
        {t("groupChat.tasks.find")}
      </Button>
    </DetailsSection>
  );
}
