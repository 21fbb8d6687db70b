/*
 * Lets the user write to the assistant, attach files, and send or stop. Text and attached sources
 * live in the conversation's store as unsent, not in this component, so they outlast a closed
 * panel and other code can fill them in. Files are read and uploaded first, and what the upload
 * returns joins the unsent sources. Sending hands both to the conversation and then clears what
 * was sent, but not what has been added since.
 */
import {
  MAX_BUILD_PROMPT_LENGTH,
  MAX_ORCHESTRATION_SOURCES,
  ORCHESTRATION_SOURCE_MAX_BYTES,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import Square from "lucide-react/icons/square";
import type { Ref } from "react";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { AttachFilesButton } from "../../components/files/AttachFilesButton.tsx";
import { fileToBase64 } from "../../components/files/fileToBase64.ts";
import { Textarea } from "../../components/forms/Input.tsx";
import { writtenSince } from "../../data/drafts.ts";
import { useStore } from "../../data/store.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import type { AssistantConversation } from "./conversation.ts";

interface ComposerProps {
  readonly orchestrationId: string;
  readonly conversation: AssistantConversation;
  readonly isBusy: boolean;
  readonly isDisabled: boolean;
  readonly placeholder: string;
  readonly field: Ref<HTMLTextAreaElement>;
  /**
   * A function, so the selection is read at the moment of sending and a change of it needn't
   * render the field anew.
   */
  readonly selectedNodeIds: () => readonly string[];
}

export function Composer({
  orchestrationId,
  conversation,
  isBusy,
  isDisabled,
  placeholder,
  field,
  selectedNodeIds,
}: ComposerProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, useSendBehavior } = useOrchestrationsScreen();
  const sendBehavior = useSendBehavior();
  const { text, sources } = useStore(conversation.store, ({ unsent }) => unsent);
  const upload = useMutation(
    async (files: readonly File[]) => {
      // If one file can't be read, the whole batch fails before anything is uploaded.
      const contents = await Promise.all(
        files.map(async (file) => ({
          name: file.name,
          mediaType: file.type,
          content: await fileToBase64(file),
        })),
      );
      const uploaded = await api.uploadAssistantAttachments(orchestrationId, contents, locale);
      // The sources are read from the store again, because some may have been removed or added
      // while the upload ran; the list from the last render would undo that.
      conversation.write({ sources: [...conversation.store.get().unsent.sources, ...uploaded] });
    },
    { errors: () => t("orchestration.assistant.uploadFailed") },
  );
  const attach = (files: readonly File[]) => {
    // The sources already attached count towards the limit, and takeFiles is given the number.
    const limits = {
      count: MAX_ORCHESTRATION_SOURCES,
      taken: sources.length,
      bytes: ORCHESTRATION_SOURCE_MAX_BYTES,
    };
    const fitting = takeFiles(files, limits, t);
    // Nothing is uploaded if none of the files fits.
    if (fitting.length > 0) upload.mutate(fitting);
  };
  // Sources alone can't be sent; there has to be text other than spaces. A running upload blocks
  // sending too, or its files would miss the message they were meant for.
  const canSend = text.trim() !== "" && !isBusy && !isDisabled && !upload.isPending;
  const send = async () => {
    // Needed besides the disabled button, because Enter in the field calls this directly.
    if (!canSend) return;
    // If the conversation doesn't take the prompt, text and sources stay where they are, to be
    // sent again.
    if (!(await conversation.ask({ prompt: trimText(text), sources, nodeIds: selectedNodeIds() }))) return;
    // Typing may have gone on while the graph was being saved.
    const { unsent } = conversation.store.get();
    // Takes away just what was sent: with sources a and b sent and c attached meanwhile, c
    // remains. They are compared as objects, not by id.
    conversation.write({
      text: writtenSince(text, unsent.text),
      sources: unsent.sources.filter((each) => !sources.includes(each)),
    });
  };
  return (
    <form
      className="m-3 shrink-0 rounded-lg border border-edge bg-surface p-1.5 focus-within:border-accent-ink"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form and load the page anew.
        event.preventDefault();
        void send();
      }}
    >
      {(sources.length > 0 || upload.isPending) && (
        <ul className="flex flex-wrap gap-1 px-1 pt-1">
          {sources.map(({ id, name }) => (
            <li key={id} className="max-w-full">
              <RemovableChip
                removeLabel={t("common.remove")}
                onRemove={() => conversation.write({ sources: sources.filter((source) => source.id !== id) })}
              >
                <span className="truncate">{name}</span>
              </RemovableChip>
            </li>
          ))}
          {upload.isPending && (
            <li role="status" className="py-0.5 text-sm text-muted">
              {t("work.attachments.reading")}
            </li>
          )}
        </ul>
      )}
      <Textarea
        ref={field}
        autoGrow
        rows={2}
        aria-label={placeholder}
        placeholder={placeholder}
        maxLength={MAX_BUILD_PROMPT_LENGTH}
        disabled={isDisabled}
        className="max-h-48 resize-none border-0 bg-transparent px-1.5 focus-visible:outline-none"
        value={text}
        onValueChange={(typed) => conversation.write({ text: typed })}
        onKeyDown={(event) => {
          // Shift with Enter is left to the field, which starts a new line.
          if (event.key !== "Enter" || event.shiftKey) return;
          // Ctrl or Cmd with Enter sends whatever the setting is; Enter alone sends only if the
          // setting is "ENTER", and otherwise makes a new line.
          if (sendBehavior !== "ENTER" && !event.ctrlKey && !event.metaKey) return;
          // Keeps the Enter that sends from also leaving a line break in the text, even when
          // nothing can be sent at the moment.
          event.preventDefault();
          void send();
        }}
      />
      <div className="flex items-center justify-between">
        <AttachFilesButton
          size="compact"
          label={t("orchestration.assistant.attach")}
          disabled={isDisabled || sources.length >= MAX_ORCHESTRATION_SOURCES}
          busy={upload.isPending}
          onFiles={attach}
        />
        {isBusy ? (
          <IconButton
            size="compact"
            icon={Square}
            label={t("orchestration.assistant.stop")}
            onClick={() => conversation.stop()}
          />
        ) : (
          <IconButton
            type="submit"
            size="compact"
            tone="primary"
            icon={ArrowUp}
            label={t("orchestration.assistant.send")}
            disabled={!canSend}
          />
        )}
      </div>
    </form>
  );
}
