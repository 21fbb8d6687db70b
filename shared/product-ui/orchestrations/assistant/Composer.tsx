import {
  MAX_BUILD_PROMPT_LENGTH,
  MAX_ORCHESTRATION_SOURCES,
  ORCHESTRATION_SOURCE_MAX_BYTES,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import Square from "lucide-react/icons/square";
import { useState, type Ref } from "react";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { AttachFilesButton } from "../../components/files/AttachFilesButton.tsx";
import { fileToBase64 } from "../../components/files/fileToBase64.ts";
import { Textarea } from "../../components/forms/Input.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";

interface ComposerProps {
  readonly orchestrationId: string;
  readonly text: string;
  readonly onTextChange: (text: string) => void;
  readonly isBusy: boolean;
  readonly isDisabled: boolean;
  readonly placeholder: string;
  readonly field: Ref<HTMLTextAreaElement>;
  /** Resolves to whether the text has been taken. */
  readonly onSend: (
    prompt: string,
    sources: readonly { readonly id: string; readonly name: string }[],
  ) => Promise<boolean>;
  readonly onStop: () => void;
}

export function Composer({
  orchestrationId,
  text,
  onTextChange,
  isBusy,
  isDisabled,
  placeholder,
  field,
  onSend,
  onStop,
}: ComposerProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, useSendBehavior } = useOrchestrationsScreen();
  const sendBehavior = useSendBehavior();
  const [sources, setSources] = useState<readonly { readonly id: string; readonly name: string }[]>([]);
  const upload = useMutation(
    async (files: readonly File[]) => {
      const contents = await Promise.all(
        files.map(async (file) => ({
          name: file.name,
          mediaType: file.type,
          content: await fileToBase64(file),
        })),
      );
      const uploaded = await api.uploadAssistantAttachments(orchestrationId, contents, locale);
      setSources((current) => [...current, ...uploaded]);
    },
    { errors: () => t("orchestration.assistant.uploadFailed") },
  );
  const attach = (files: readonly File[]) => {
    const limits = {
      count: MAX_ORCHESTRATION_SOURCES,
      taken: sources.length,
      bytes: ORCHESTRATION_SOURCE_MAX_BYTES,
    };
    const fitting = takeFiles(files, limits, t);
    if (fitting.length > 0) upload.mutate(fitting);
  };
  const canSend = text.trim() !== "" && !isBusy && !isDisabled && !upload.isPending;
  const send = async () => {
    if (!canSend) return;
    if (await onSend(text.trim(), sources)) {
      onTextChange("");
      setSources([]);
    }
  };
  return (
    <form
      className="m-3 shrink-0 rounded-lg border border-edge bg-surface p-1.5 focus-within:border-accent-ink"
      onSubmit={(event) => {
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
                onRemove={() => setSources((current) => current.filter((source) => source.id !== id))}
              >
                <span className="truncate">{name}</span>
              </RemovableChip>
            </li>
          ))}
          {upload.isPending && (
            <li role="status" className="py-0.5 text-sm text-muted">
              {t("orchestration.assistant.uploading")}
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
        onValueChange={onTextChange}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.shiftKey) return;
          if (sendBehavior !== "ENTER" && !event.ctrlKey && !event.metaKey) return;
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
            onClick={onStop}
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
