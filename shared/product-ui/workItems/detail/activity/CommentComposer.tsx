import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  commentMarkdown,
  isKnowledgeReference,
  toCommentBlocks,
} from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { commentPlainText, MAX_COMMENT_LENGTH } from "@corvane/client-sdk/workItems/comments.ts";
import type { WorkExecutionLocation } from "@corvane/client-sdk/workItems/vocabulary.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import { useRef, useState, type KeyboardEvent } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { AttachFilesButton } from "../../../components/files/AttachFilesButton.tsx";
import { Checkbox } from "../../../components/forms/Checkbox.tsx";
import { FieldMessage } from "../../../components/forms/Field.tsx";
import { FileDropZone } from "../../../composer/FileDropZone.tsx";
import { MessageEditor } from "../../../composer/MessageEditor.tsx";
import { useFormat, useTranslate } from "../../../i18n/useTranslate.ts";
import { ChangedMeanwhile } from "../ChangedMeanwhile.tsx";
import { LocationPicker } from "../LocationPicker.tsx";
import { useWorkItemPorts, type FormFields } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import { useLeaveGuard } from "../../../shell/tabs/useLeaveGuard.ts";
import { useActors } from "./authors.ts";
import { useCloudPreparation } from "../../cloudPreparation.ts";
import { useAddressedAgents, useCommentFiles } from "./composerHooks.ts";
import { useCollaborationCommand } from "./useCollaborationCommand.ts";

interface CommentComposerProps {
  readonly parent?: WorkComment;
  readonly edited?: WorkComment;
  /** After sending, and when a reply or an edit is given up. */
  readonly onDone: () => void;
}

/** Writes a comment or a reply, or edits one. A failure keeps the draft. */
export function CommentComposer({ parent, edited, onDone }: CommentComposerProps) {
  const [t, format, actorOf, command] = [useTranslate(), useFormat(), useActors(), useCollaborationCommand()];
  const { FileCards, sendBehavior, isCloudAvailable, cloudPreparation } = useWorkItemPorts();
  const { workItemId, mentionGroups, location: preferred } = useDetailScope();
  const [base] = useState(() => ({ text: commentMarkdown(edited?.blocks ?? []), version: edited?.version }));
  const [text, setText] = useState(base.text);
  const { files, setFiles, isUploading, add } = useCommentFiles(
    (edited?.attachments ?? []).map(({ fileId, ...file }) => ({ ...file, id: fileId })),
  );
  const [commentOnly, setCommentOnly] = useState(false);
  const [chosenLocation, setLocation] = useState<WorkExecutionLocation>();
  const [sending, setSending] = useState(false);
  const [error, setError] = useState<string>();
  const submission = useRef<{ readonly content: string; readonly id: string }>(undefined);

  const blocks = [...toCommentBlocks(text), ...(edited?.blocks.filter(isKnowledgeReference) ?? [])];
  const hasContent = text.trim() !== "" || files.length > 0;
  const { agentIds, isImplied } = useAddressedAgents(blocks, parent, hasContent && !edited);
  const startsAgents = agentIds.length > 0 && !(isImplied && commentOnly);
  const location = chosenLocation ?? preferred;
  const cloud = useCloudPreparation(cloudPreparation, startsAgents && location === "CLOUD_SANDBOX");
  const agentName = (authorId: string) => actorOf({ authorId, authorType: "AGENT" }).name;
  useLeaveGuard(text.trim() !== base.text.trim() && !sending);

  function newCommentFields(content: string): FormFields {
    // The same draft sent again, after a lost response, must not become a second comment.
    if (submission.current?.content !== content) submission.current = { content, id: crypto.randomUUID() };
    const overrides = startsAgents && (location !== preferred || location === "CLOUD_SANDBOX");
    return {
      command: parent ? "reply" : "create",
      submissionId: submission.current.id,
      executionIntentJson: commentOnly && isImplied ? JSON.stringify({ mode: "COMMENT_ONLY" }) : undefined,
      executionLocationOverride: overrides ? location : undefined,
      cloudPreparationId: cloud.readyId(),
    };
  }

  async function send(expectedVersion = base.version) {
    if (!hasContent || sending || isUploading) return;
    if (text.length > MAX_COMMENT_LENGTH)
      return setError(t("work.collaboration.tooLong", { limit: format.number(MAX_COMMENT_LENGTH) }));
    const content = {
      commentId: (edited ?? parent)?.id,
      blocksJson: JSON.stringify(blocks),
      attachmentIdsJson: JSON.stringify(files.map(({ id }) => id)),
    };
    const fields = edited
      ? { command: "update", expectedVersion }
      : newCommentFields(JSON.stringify(content));
    setSending(true);
    const result = await command({ ...fields, ...content }, { inlineError: true });
    setSending(false);
    setError(result.kind === "error" ? result.message : undefined);
    if (result.kind === "error") return;
    for (const { agentId, outcome } of result.agentTriggers ?? []) {
      if (outcome === "DISPATCHED") cloud.markUsed();
      else
        productToast[outcome === "ALREADY_RUNNING" ? "info" : "warning"](
          t(`work.collaboration.trigger.${outcome}`, { name: agentName(agentId) }),
        );
    }
    submission.current = undefined;
    // Typing may have gone on meanwhile.
    setText((typed) => (typed.startsWith(text) ? typed.slice(text.length) : typed));
    setFiles((shown) => shown.filter((file) => !files.includes(file)));
    setCommentOnly(false);
    onDone();
  }

  const isInline = (edited ?? parent) !== undefined;
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape") return;
    if (hasContent || isInline) event.stopPropagation();
    if (isInline && text === base.text) onDone();
  }

  const label = parent
    ? t("work.collaboration.replyTo", { name: actorOf(parent).name })
    : t("work.collaboration.comment");
  return (
    <FileDropZone
      data-editing={isInline || hasContent || undefined}
      className="rounded-lg border border-edge/50 bg-surface shadow-raised transition-colors focus-within:border-accent-ink"
      onFiles={(dropped) => void dropped.then(add, () => productToast.error(t("common.error.unknown")))}
    >
      <MessageEditor
        value={text}
        label={label}
        placeholder={parent ? label : t("work.collaboration.placeholder")}
        autoFocus={isInline}
        sendBehavior={sendBehavior}
        roster={{ mentionGroups }}
        className="px-3 pt-2"
        onValueChange={setText}
        onSubmit={() => void send()}
        onPasteFiles={add}
        onKeyDown={onKeyDown}
      />
      <div className="grid grid-cols-1 gap-2 px-3 not-empty:pt-2">
        {files.length > 0 && (
          <FileCards
            workItemId={workItemId}
            files={files}
            onRemove={(file) => setFiles(files.filter(({ id }) => id !== file.id))}
          />
        )}
        {edited && edited.version !== base.version && !sending && (
          <ChangedMeanwhile
            text={commentPlainText(edited.blocks)}
            onOverwrite={() => void send(edited.version)}
          />
        )}
        {error && (
          <FieldMessage invalid role="alert">
            {error}
          </FieldMessage>
        )}
      </div>
      <div className="flex flex-wrap items-center gap-x-2 p-1.5">
        <AttachFilesButton
          size="compact"
          label={t("work.humanRequest.attachments.add")}
          busy={isUploading}
          onFiles={add}
        />
        {agentIds.length > 0 && (
          <Checkbox
            checked={startsAgents}
            disabled={!isImplied}
            className="items-center gap-1.5 text-sm text-muted has-disabled:opacity-100"
            onCheckedChange={(checked) => setCommentOnly(!checked)}
          >
            {t("work.collaboration.startsAgents", { names: format.list(agentIds.map(agentName)) })}
          </Checkbox>
        )}
        {startsAgents && (isCloudAvailable || preferred === "CLOUD_SANDBOX") && (
          <LocationPicker value={location} onValueChange={setLocation} />
        )}
        <span className="grow" />
        {isInline && (
          <Button size="compact" tone="ghost" onClick={onDone}>
            {t("common.cancel")}
          </Button>
        )}
        <IconButton
          size="compact"
          tone="primary"
          icon={ArrowUp}
          label={t(edited ? "common.save" : "work.collaboration.send")}
          busy={sending}
          disabled={!hasContent || isUploading}
          onClick={() => void send()}
        />
      </div>
    </FileDropZone>
  );
}
