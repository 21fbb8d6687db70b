/*
 * Shows a text that turns into an editor in place and saves itself through the item's command. An
 * edit lives in two places: in local state from the moment it is opened, and in the draft store as
 * soon as its text differs from where it started; the draft wins when both exist. Each edit
 * carries the value and version it began with, which is how a change made elsewhere is noticed and
 * how a save whose answer was lost is recognised. Closing has to clear both places, or the editor
 * would stay open.
 */
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { withoutGaps, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import type { WorkItemUserTexts } from "@corvane/client-sdk/workItems/userTexts.ts";
import Pencil from "lucide-react/icons/pencil";
import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import { flushSync } from "react-dom";
import * as z from "zod/mini";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { FieldMessage } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { useShownText } from "../../i18n/useShownText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { sendDraft, useDraft, useSendingDraft, writeDraft } from "../../data/drafts.ts";
import { useIsLeft } from "../../data/useMutation.ts";
import { ChangedMeanwhile } from "./ChangedMeanwhile.tsx";
import { itemDraftKey } from "./drafts.ts";
import { useDetailScope } from "./scope.ts";
import type { ItemCommand } from "./useItemCommand.ts";

interface EditableTextProps {
  /** The field's name in the update form. */
  readonly name: keyof WorkItemUserTexts;
  readonly label: string;
  /**
   * The value as last saved. It may change while an edit is open, so the edit compares it with its
   * own `base`.
   */
  readonly value: string;
  readonly userTexts: WorkItemUserTexts | undefined;
  readonly version: number;
  readonly maxLength: number;
  /**
   * When false, the children are shown without any way to edit, and an empty value shows nothing.
   */
  readonly editable: boolean;
  readonly command: ItemCommand;
  /** One required line, which Enter or leaving it saves. */
  readonly isTitle?: boolean;
  readonly placeholder?: string;
  readonly children: ReactNode;
}

/**
 * The one shape for an opened edit and for a kept draft, which is read back through this schema. A
 * change here also touches drafts that were written before it.
 */
const editSchema = z.object({
  text: z.string(),
  /** What of it was typed, now or before. */
  userText: z.optional(z.string()),
  /** What the edit started from. */
  base: z.object({ value: z.string(), version: z.number() }),
});

/**
 * Typed and pasted line breaks become spaces one for one, in both texts alike: "a" and "b" on two
 * lines become "a b".
 */
const inOneLine = ({ text, userText }: WrittenText): WrittenText => ({
  text: text.replaceAll("\n", " "),
  userText: userText.replaceAll("\n", " "),
});

/** A text that is edited where it stands. What was typed is kept until it is saved or given up. */
export function EditableText(props: EditableTextProps) {
  const { name, label, value, version, editable, command, isTitle = false, placeholder } = props;
  const t = useTranslate();
  const editButton = useRef<HTMLButtonElement>(null);
  // The field's name is part of the key, so the title and the description of one item keep
  // separate drafts.
  const draftKey = itemDraftKey(useDetailScope(), `field:${name}`);
  const kept = useDraft(draftKey, editSchema);
  // Read from the draft's key and not from local state, so it does not depend on this component
  // having started the save.
  const saving = useSendingDraft(draftKey) !== undefined;
  // The response of its save was lost.
  const hasArrived =
    !saving && kept !== undefined && kept.base.value !== value && trimText(kept.text) === trimText(value);
  // A draft that has arrived counts as none. With a base of "A", a draft of "B" and a saved value
  // that is now "B", the save went through and the editor closes by itself. If the value were "C",
  // the draft would stay and be shown as a conflict.
  const draft = hasArrived ? undefined : kept;
  const [opened, setOpened] = useState<z.infer<typeof editSchema>>();
  // Fixed at the first render: a draft that was already there must not draw the focus to its
  // editor when the page appears.
  const [isRestored] = useState(draft !== undefined);
  const edit = draft ?? opened;
  const isLeft = useIsLeft();
  const [error, setError] = useShownText();
  // Setting state while rendering makes React start over at once, and the condition is false the
  // next time. Without this line the leftover `opened` would take over from the dropped draft and
  // keep the editor open.
  if (hasArrived && opened) setOpened(undefined);
  if (hasArrived && error !== undefined) setError();
  // The stored draft is removed in an effect, since rendering must not write to a store.
  useEffect(() => {
    if (hasArrived) writeDraft(draftKey, undefined);
  }, [hasArrived, draftKey]);
  const userTextBefore = props.userTexts?.[name];
  // Remembers value and version at this moment; later saves compare against them, not against
  // newer props.
  const start = () => setOpened({ text: value, userText: userTextBefore, base: { value, version } });

  // All hooks stand above this return, because React needs them in the same order whether or not
  // an edit is open.
  if (!edit) {
    // Links and buttons inside the text keep their own clicks, and a click that ends a selection
    // does not start an edit, so text can still be marked and copied.
    const onClick = ({ target }: MouseEvent) =>
      !(target as Element).closest("a, button") && getSelection()?.isCollapsed !== false && start();
    if (!editable) return value !== "" && props.children;
    return (
      <div
        data-shortcut={isTitle ? "e" : name}
        className="group/text relative -mx-2 cursor-text rounded-md py-1 pr-9 pl-2 transition-colors hover:bg-canvas"
        onClick={onClick}
      >
        {value === "" ? <p className="text-muted">{placeholder}</p> : props.children}
        <IconButton
          ref={editButton}
          icon={Pencil}
          size="compact"
          label={t("work.detail.editField", { field: label })}
          className="absolute top-0.5 right-0.5 opacity-0 group-hover/text:opacity-100 focus-visible:opacity-100"
          onClick={start}
        />
      </div>
    );
  }

  const { text, userText, base } = edit;
  // Decides whether the save names a version. Say the edit began with "A" at version 3: if the
  // field now holds "C", a save sends 3 as the expected version, and only the overwrite button
  // leaves it out. If the item is at version 5 but the field still holds "A", none is sent.
  const hasChangedMeanwhile = value !== base.value;
  function close() {
    // Has to be read before the editor is taken out of the page, which loses the focus. It also
    // keeps a save by clicking elsewhere from pulling the focus back.
    const hadFocus = document.activeElement?.closest("[data-editing]");
    // Renders the reading view at once, so that the edit button exists when it is given the focus
    // below.
    flushSync(() => {
      writeDraft(draftKey, undefined);
      setOpened(undefined);
    });
    setError();
    if (hadFocus) editButton.current?.focus();
  }
  async function save(overwrite = false) {
    if (saving) return;
    // An unchanged text closes without a command, and so does a title left blank, which brings the
    // old title back.
    if (trimText(text) === base.value || (isTitle && text.trim() === "")) return close();
    // Changes to other fields are no conflict; one to this field is, until the user has seen it.
    const stale = hasChangedMeanwhile && !overwrite && { expectedVersion: base.version };
    await sendDraft(draftKey, async () => {
      const typed = withoutGaps({ text, userText: userTextOf({ text, userText }) });
      const result = await command(
        { command: "update", [name]: text, userText: typed, ...stale },
        { inlineError: true },
      );
      // Only a success drops the draft. After a failure the editor stays with its text and shows
      // the message.
      if (result.kind === "success") return close();
      setError(result.message);
      // A ref, because the component may have gone while the command ran; the inline message would
      // then be seen by no one.
      if (isLeft.current) productToast.error(result.message);
    });
  }
  function type(next: WrittenText) {
    // Keeps the editor open when the text returns to its start. Typing "AB" over "A" writes a
    // draft; deleting the "B" removes it, and this state then holds the edit with "A".
    setOpened({ text: base.value, userText: userTextBefore, base });
    writeDraft(draftKey, next.text === base.value ? undefined : { ...next, base });
  }
  function onKeyDown(event: KeyboardEvent) {
    // Enter alone saves a title; in longer texts it makes a new line, and Ctrl or Cmd has to be
    // held to save.
    const saves = event.key === "Enter" && (isTitle || event.ctrlKey || event.metaKey);
    if (!saves && event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    // Escape gives up a title edit at once. A longer text closes only if nothing was changed, so
    // that one key cannot throw it away.
    if (saves) void save();
    else if (isTitle || text === base.value) close();
  }
  // A title without error or conflict shows no buttons and is saved on leaving it. Once buttons
  // are shown, leaving must not save, or a press on cancel would save first.
  const isPlain = isTitle && !error && !hasChangedMeanwhile;
  // Focus from outside puts the caret behind the text, while focus from within the editor leaves
  // it where it was. A blur from a textarea that is no longer in the page does not save.
  return (
    <div data-editing className="-mx-2 flex flex-col gap-3">
      <Textarea
        autoFocus={!isRestored || opened !== undefined}
        autoGrow
        aria-label={label}
        maxLength={props.maxLength}
        placeholder={placeholder}
        readOnly={saving}
        className={cn(
          "px-1.75 py-0.75",
          isTitle ? "text-xl font-semibold tracking-tight" : "max-h-120 min-h-24",
        )}
        {...writtenField({ text, userText }, (next) => type(isTitle ? inOneLine(next) : next))}
        onFocus={({ currentTarget, relatedTarget }) =>
          relatedTarget?.closest("[data-editing]") ||
          currentTarget.setSelectionRange(text.length, text.length)
        }
        onKeyDown={onKeyDown}
        onBlur={({ currentTarget }) => isPlain && currentTarget.isConnected && void save()}
      />
      {hasChangedMeanwhile && !saving && (
        <ChangedMeanwhile text={value} onOverwrite={() => void save(true)} />
      )}
      {!isPlain && (
        <div className="flex items-center gap-2">
          <FieldMessage invalid className="grow">
            {error}
          </FieldMessage>
          <Button size="compact" onClick={close}>
            {t("common.cancel")}
          </Button>
          <Button size="compact" tone="primary" busy={saving} onClick={() => void save()}>
            {t("common.save")}
          </Button>
        </div>
      )}
    </div>
  );
}
