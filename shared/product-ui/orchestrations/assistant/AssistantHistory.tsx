/*
 * Lists the assistant's conversations in a popover, from which the user can open one or rename it
 * in place. The list comes from the `workspace` prop; `AssistantHistory` remembers which entry is
 * being renamed and puts `RenameField` in that row. The field sends the new title itself, then
 * invalidates the workspace's key and reports back, which turns the row into a link-like button
 * again.
 */
import {
  MAX_HISTORY_TITLE_LENGTH,
  type AssistantHistoryEntry,
  type AssistantWorkspace,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import Check from "lucide-react/icons/check";
import History from "lucide-react/icons/history";
import Pencil from "lucide-react/icons/pencil";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * `RenameField` invalidates this key once a title is stored, so data kept under it doesn't go on
 * showing the old one.
 */
export const ASSISTANT_WORKSPACE = [ORCHESTRATIONS, "assistant"] as const;

function RenameField({
  entry,
  onDone,
}: {
  readonly entry: AssistantHistoryEntry;
  readonly onDone: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  // Read when the field mounts. A later change of `entry` doesn't replace what the user is typing.
  const [title, setTitle] = useState(entry.title);
  // Set when the user tries to save, not while typing, so the field isn't marked during the first
  // edit. The mark stays until a valid attempt.
  const [isInvalid, setInvalid] = useState(false);
  const renaming = useMutation(
    () =>
      api.assistantWorkspace(
        { type: "RENAME", orchestrationId: entry.orchestrationId, title: title.trim() },
        locale,
      ),
    {
      invalidates: [ASSISTANT_WORKSPACE],
      errors: failureSentence,
      // Runs on success alone, so after a failure the field stays open with the typed title.
      onSuccess() {
        productToast.success(t("orchestration.assistantWorkspace.historyRenamed"));
        onDone();
      },
    },
  );
  // Compares the untrimmed text, so an added space already counts as a change.
  useLeaveGuard(title !== entry.title, renaming.isPending);
  // Shared by Enter and the save button. A title of three spaces is trimmed to nothing, marks the
  // field and sends no request. The length is measured before trimming, so spaces at the ends
  // count towards the limit, though the request carries the trimmed title.
  const rename = () => {
    const isValid = title.trim() !== "" && title.length <= MAX_HISTORY_TITLE_LENGTH;
    setInvalid(!isValid);
    if (isValid) renaming.mutate();
  };
  return (
    <div className="flex items-center gap-1 py-1">
      <Input
        autoFocus
        aria-label={t("orchestration.assistantWorkspace.historyTitle")}
        aria-invalid={isInvalid}
        value={title}
        onValueChange={setTitle}
        onEnter={rename}
      />
      <IconButton
        size="compact"
        icon={Check}
        label={t("common.save")}
        busy={renaming.isPending}
        onClick={rename}
      />
    </div>
  );
}

/** The member's conversations about other orchestrations too. */
export function AssistantHistory({ workspace }: { readonly workspace: AssistantWorkspace | undefined }) {
  const t = useTranslate();
  const { navigate } = useOrchestrationsScreen();
  // The orchestration id of the entry being renamed. As there is one id, starting on another row
  // closes the first field. Opening or closing the popover clears it, so the list doesn't come
  // back with a half-finished rename.
  const [renamed, setRenamed] = useState<string>();
  const history = workspace?.history ?? [];
  // A workspace that hasn't arrived and one without conversations look the same: there is no
  // button at all. The hooks stand above this return because React needs them in each render.
  if (history.length === 0) return undefined;
  return (
    <Popover onOpenChange={() => setRenamed(undefined)}>
      <PopoverTrigger>
        <IconButton size="compact" icon={History} label={t("orchestration.assistantWorkspace.history")} />
      </PopoverTrigger>
      <PopoverContent align="end" className="max-h-96 w-80 overflow-y-auto p-1.5">
        <ul aria-label={t("orchestration.assistantWorkspace.history")}>
          {history.map((entry) => (
            <li key={entry.orchestrationId} className="flex items-center gap-1 rounded-md pr-1 hover:bg-fill">
              {renamed === entry.orchestrationId ? (
                <RenameField entry={entry} onDone={() => setRenamed(undefined)} />
              ) : (
                <>
                  <button
                    type="button"
                    className="min-w-0 grow px-2 py-1.5 text-left"
                    onClick={() => navigate(`/orchestrations/${entry.orchestrationId}`)}
                  >
                    <span className="block truncate">{entry.title}</span>
                    <span className="block truncate text-sm text-muted">
                      {entry.orchestrationName} · <RelativeTime value={entry.updatedAt} />
                    </span>
                  </button>
                  <IconButton
                    size="compact"
                    icon={Pencil}
                    label={t("common.rename")}
                    onClick={() => setRenamed(entry.orchestrationId)}
                  />
                </>
              )}
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}
