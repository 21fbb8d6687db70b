/*
 * Shows one remembered fact with the quotes it rests on, and lets the member pin, correct or
 * forget it. A correction goes from the draft through `correct`, the shared edit and `edit` to the
 * memory source, while pinning and forgetting take the shorter way through `send`. They share one
 * `save`, whose pending state disables the buttons during a change. A correction that was queued
 * without a connection is shown beside the old text for as long as the fact still has that text.
 */
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { companionMatterIsOpen } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import type { CompanionMemoryEdit } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import PenLine from "lucide-react/icons/pen-line";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import Trash2 from "lucide-react/icons/trash-2";
import { useEffect, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { isComposing } from "../../components/forms/composition.ts";
import { Textarea } from "../../components/forms/Input.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { takeLostFocus } from "../../components/overlays/useReturnFocus.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { SourceQuotes } from "../../components/text/SourceQuotes.tsx";
import { sendDraft, useSendingDraft, useTextDraft } from "../../data/drafts.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { isWaitingEdit, MEMORY_KEY, useMemorySave, useMemorySource } from "./memoryPort.ts";

const MAX_CONTENT = 1000;
const MAX_SUMMARY = 100;

/**
 * Whitespace is collapsed before the cut, so a run of line breaks costs one character of the 100.
 * The cut counts UTF-16 units and may split an emoji; `toWellFormed` then replaces the lone half
 * with U+FFFD. Trimming comes last because the cut can leave a space at the end.
 */
const summaryOf = (content: string) =>
  content.replace(/\s+/g, " ").slice(0, MAX_SUMMARY).toWellFormed().trim();

interface MemoryFactProps {
  readonly fact: DigitalCompanionMemory;
  /** Of the memory that is on screen. */
  readonly memoryVersion: number;
  /** The fact's text already stands above. */
  readonly withoutText?: boolean;
}

/** One thing that the companion knows, the words it rests on, and what the member can do about it. */
export function MemoryFact({ fact, memoryVersion, withoutText = false }: MemoryFactProps) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const { key, request } = useMemorySource();
  const save = useMemorySave();
  /** A correction that waits for the connection, and the text that it replaces. */
  const [waiting, setWaiting] = useState<{ readonly text: string; readonly instead: string }>();
  const { id, content, pinned, source, learnedAt, expiresAt, profileEvidence = [] } = fact;
  // A queued correction counts while the fact still has the text it replaces. With content "Likes
  // tea" and "Likes coffee" waiting, this is "Likes coffee"; once the content changes, `instead`
  // no longer matches and the fact's own text wins.
  const latest = waiting?.instead === content ? waiting.text : content;
  const draftKey = `companionMemory:${key}:${id}`;
  const [kept, keep] = useTextDraft(draftKey);
  /** What stood there when the correction was begun, maybe before a restart. */
  const [seen, keepSeen] = useTextDraft(`${draftKey}:seen`);
  const isSending = useSendingDraft(draftKey) !== undefined || save.isPending;
  const [isOpened, setOpened] = useState(false);
  // Undefined means that no correction is open. A kept draft opens the form by itself, even when
  // `isOpened` is false after a remount; an opened form without changes shows the latest text.
  const draft = kept ?? (isOpened ? latest : undefined);
  // Undefined closes the form and drops the draft. Text equal to `latest` isn't kept, so typing a
  // change and undoing it leaves nothing behind. The first real change records what stood there,
  // and later keystrokes preserve that starting text through `seen ?? latest`.
  function setDraft(text: string | undefined): void {
    setOpened(text !== undefined);
    const isKept = text !== undefined && text !== latest;
    keep(isKept ? text : undefined);
    keepSeen(isKept ? (seen ?? latest) : undefined);
  }
  const isCorrecting = draft !== undefined;
  const correctButton = useRef<HTMLButtonElement>(null);
  // The cleanup runs when the form closes. It reads the ref only then, because the button isn't
  // rendered while the form stands in its place.
  useEffect(() => (isCorrecting ? () => takeLostFocus(correctButton.current) : undefined), [isCorrecting]);
  const write = useSharedEdit(
    { content, version: memoryVersion },
    { content: draft ?? content },
    {
      fieldsOf: (shown) => ({ content: shown.content }),
      seen: seen === undefined ? undefined : { content: seen },
      isKept: true,
      reloads: [MEMORY_KEY],
      labels: { content: t("memoryHub.correctLabel") },
    },
  );
  // The version is a parameter because the shared edit supplies its own, while `send` passes the
  // one on screen. `change` is spread last, so it replaces one empty list and the other stays
  // empty. A queued pin change has no content and therefore sets no waiting text.
  async function edit(change: Partial<Pick<CompanionMemoryEdit, "edits" | "forgetIds">>, version: number) {
    const result = await request({ operation: "edit", version, edits: [], forgetIds: [], ...change });
    const text = change.edits?.[0]?.content;
    if (text !== undefined && isWaitingEdit(result)) setWaiting({ text, instead: content });
    return result;
  }
  const send = (change: Parameters<typeof edit>[0], message: string) =>
    save.run({ message, perform: () => edit(change, memoryVersion) });

  async function correct(text: string): Promise<void> {
    // Compared with `latest`, not `content`, so a correction that already waits isn't sent twice,
    // yet typing the original text again does send it. Unchanged text counts as saved and just
    // closes the form; after a failed save the draft stays for another try.
    const isSaved =
      trimText(text) === latest ||
      (await save.run({
        message: t("memoryHub.saved"),
        // The summary is made from `next.content`, the text that the shared edit hands back, so
        // that the two fields of one edit agree.
        perform: () =>
          write(
            (next, { version }) =>
              edit({ edits: [{ id, content: next.content, summary: summaryOf(next.content) }] }, version),
            { content: trimText(text) },
          ),
      }));
    if (isSaved) setDraft(undefined);
  }

  async function forget(): Promise<void> {
    const confirmed = await confirm({
      title: t("memoryHub.forgetQuestion"),
      description: `${content}\n${t("memoryHub.forgetDescription")}`,
      confirmLabel: t("memoryHub.forget"),
      dangerous: true,
    });
    if (confirmed) await send({ forgetIds: [id] }, t("memoryHub.forgotten"));
  }

  if (isCorrecting)
    return (
      <form
        className="grid gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          // React events bubble through the component tree, even out of a portal, so without this
          // a surrounding form would take the submit as its own.
          event.stopPropagation();
          void sendDraft(draftKey, () => correct(draft));
        }}
        onKeyDown={(event) => {
          // While an input method is composing, Escape belongs to it and mustn't throw the draft
          // away.
          if (event.key === "Escape" && !isComposing(event)) setDraft(undefined);
        }}
      >
        <Textarea
          readOnly={isSending}
          aria-label={t("memoryHub.correctLabel")}
          autoFocus={isOpened}
          rows={3}
          maxLength={MAX_CONTENT}
          value={draft}
          onValueChange={setDraft}
        />
        <div className="flex justify-end gap-2">
          <Button size="compact" onClick={() => setDraft(undefined)}>
            {t("common.cancel")}
          </Button>
          <Button type="submit" size="compact" tone="primary" busy={isSending} disabled={draft.trim() === ""}>
            {t("common.save")}
          </Button>
        </div>
      </form>
    );
  return (
    <div className="grid gap-2">
      {!withoutText && <p className="wrap-anywhere whitespace-pre-wrap">{content}</p>}
      {latest !== content && (
        <p className="text-sm wrap-anywhere text-muted">
          {t("memoryHub.waitingCorrection", { text: latest })}
        </p>
      )}
      <SourceQuotes quotes={profileEvidence.map(({ quote }) => quote)} />
      <div className="flex flex-wrap items-center gap-1">
        <span className="mr-auto text-sm text-muted">
          {t(`memoryHub.source.${source}`)} · <RelativeTime value={learnedAt} />
          {!pinned && expiresAt !== undefined && !companionMatterIsOpen(fact) && (
            <> · {t("memoryHub.until", { date: format.date(expiresAt) })}</>
          )}
        </span>
        <Button
          size="compact"
          tone="ghost"
          icon={pinned ? PinOff : Pin}
          disabled={save.isPending}
          onClick={() => void send({ edits: [{ id, pinned: !pinned }] }, t("memoryHub.saved"))}
        >
          {t(`memoryHub.${pinned ? "unpin" : "pin"}`)}
        </Button>
        <Button
          ref={correctButton}
          size="compact"
          tone="ghost"
          icon={PenLine}
          disabled={save.isPending}
          onClick={() => setDraft(latest)}
        >
          {t("memoryHub.correct")}
        </Button>
        <Button
          size="compact"
          tone="ghost"
          icon={Trash2}
          disabled={save.isPending}
          onClick={() => void forget()}
        >
          {t("memoryHub.forget")}
        </Button>
      </div>
    </div>
  );
}
