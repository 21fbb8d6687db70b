import { shortcutKey } from "@corvane/localization/keyboard.ts";
import { MENTION_TYPES } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { commandPinKey } from "@corvane/client-sdk/workbench/slashCommands.ts";
import {
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
} from "react";
import { copyFiles } from "../attachments/copyFiles.tsx";
import { isCopyingFiles } from "../attachments/copying.ts";
import { cn } from "../components/cn.ts";
import { isComposing } from "../components/forms/composition.ts";
import { MentionChipTail } from "../components/identity/MentionChipTail.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "../components/overlays/Popover.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import {
  editorTextRange,
  findCommandQueryRange,
  findMentionQueryRange,
  MENTION_CHIP,
  type TextRange,
} from "./editor/content.ts";
import { Editor } from "./editor/editor.ts";
import { SuggestionList } from "./SuggestionList.tsx";
import {
  commandSuggestions,
  mentionSuggestions,
  type CommandMenu,
  type MentionRoster,
  type Suggestion,
} from "./suggestions.ts";

export type SendBehavior = "ENTER" | "COMMAND_ENTER";

/** All copied pictures come under one name. Of two that people send, the second would pass for a correction of the first. */
function withOwnName(file: File): File {
  if (file.name !== "image.png") return file;
  const time = new Date(file.lastModified).toLocaleString("sv-SE").replace(/\D+/g, "-");
  return new File([file], `image-${time}.png`, file);
}

export interface MessageEditorHandle {
  focus(): void;
  /** At the caret, as one undoable step. `userText` is what of it the user has said or chosen: all, unless given. */
  insert(text: string, userText?: string): void;
}

export interface MessageEditorProps {
  readonly ref?: Ref<MessageEditorHandle>;
  /** Plain text in which mentions are tokens. Give each draft its own `key`, for its own undo history. */
  readonly value: string;
  /** Where it matters who has written what: the value with blanks for all that was pasted or written by a model. */
  readonly userText?: string;
  readonly onValueChange: (value: string, userText: string) => void;
  /** Between people, a pasted mention calls its bearer like any other. */
  readonly callsWhoIsPasted?: boolean;
  readonly label: string;
  readonly placeholder?: string;
  readonly autoFocus?: boolean;
  readonly className?: string;
  readonly sendBehavior?: SendBehavior | undefined;
  /** Without it Enter always starts a new line. */
  readonly onSubmit?: () => void;
  readonly roster?: MentionRoster | undefined;
  readonly commandMenu?: CommandMenu | undefined;
  /** Runs first; preventing the default takes the paste over. */
  readonly onPaste?: (event: ClipboardEvent) => void;
  readonly onPasteFiles?: ((files: File[]) => void) | undefined;
  /** For a page that hands them to the host at once, which may read them from the disk. */
  readonly pastesOriginals?: boolean;
  /** Gets the keys that neither an input method nor the suggestion list uses. */
  readonly onKeyDown?: (event: KeyboardEvent) => void;
}

interface Query {
  readonly kind: "mention" | "command";
  readonly text: string;
  readonly range: TextRange;
}

const preventDefault = (event: { preventDefault(): void }) => event.preventDefault();

/** Chips are plain DOM, and copy their icons from here. */
const tailTemplates = (
  <span hidden>
    {[...MENTION_TYPES, "DIGITAL_EMPLOYEE"].map((category) => (
      <span key={category} data-mention-tail-template={category}>
        <MentionChipTail type={category} category={category} />
      </span>
    ))}
  </span>
);

/** The field in which messages and prompts are written: text with mention chips, commands and emoji. */
export function MessageEditor({ ref, ...props }: MessageEditorProps) {
  const { value, userText, callsWhoIsPasted, roster, commandMenu } = props;
  const t = useTranslate();
  const listId = useId();
  const root = useRef<HTMLDivElement>(null);
  const editor = useRef<Editor>(undefined);
  const [composing, setComposing] = useState(false);
  const [query, setQuery] = useState<Query>();
  /** Where the query began whose list was closed. */
  const [dismissedStart, setDismissedStart] = useState<number>();
  const [activeIndex, setActiveIndex] = useState(0);

  function trackMentionQuery() {
    if (!editor.current || editor.current.isComposing) return;
    const { root: element } = editor.current;
    const mention = roster && findMentionQueryRange(element);
    const range = mention ?? (commandMenu && findCommandQueryRange(element));
    if (!range) {
      setDismissedStart(undefined);
      return setQuery(undefined);
    }
    const kind = mention ? "mention" : "command";
    const text = range.toString().replace(/^(?:@+|\/)/, "");
    if (kind !== query?.kind) (mention ? roster.onOpenMentionMenu : commandMenu?.onOpen)?.();
    if (text !== query?.text) setActiveIndex(0);
    setQuery({ kind, text, range: editorTextRange(element, range) });
  }

  const onChange = useEffectEvent((next: WrittenText) => {
    if (next.text !== value || (userText !== undefined && next.userText !== userText))
      props.onValueChange(next.text, next.userText);
    trackMentionQuery();
  });
  const createEditor = useEffectEvent((element: HTMLElement) => {
    editor.current = new Editor(element, { text: value, userText }, (next) => onChange(next));
    if (props.autoFocus) editor.current.focus();
  });
  useLayoutEffect(() => {
    if (root.current && !editor.current) createEditor(root.current);
  }, []);
  const mentionGroups = roster?.mentionGroups;
  const commands = commandMenu?.commands;
  useLayoutEffect(
    () => editor.current?.update({ text: value, userText }, { mentionGroups, commands, callsWhoIsPasted }),
    [value, userText, mentionGroups, commands, callsWhoIsPasted],
  );
  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.current?.focus(),
      insert: (text, own) => editor.current?.insert(text, undefined, own),
    }),
    [],
  );

  useEffect(() => {
    // React's own event of this name has no input type.
    function onBeforeInput(event: InputEvent) {
      const { inputType } = event;
      editor.current?.rememberSelection();
      if (!/^(?:history|format|insertParagraph|insertLineBreak|insertFromDrop|deleteByDrag)/.test(inputType))
        return;
      event.preventDefault();
      if (inputType === "historyUndo") editor.current?.undo();
      else if (inputType === "historyRedo") editor.current?.redo();
      else if (inputType === "insertFromDrop")
        editor.current?.paste(event.dataTransfer?.getData("text/plain") ?? "");
      else if (inputType.startsWith("insert")) editor.current?.insert("\n");
    }
    const element = root.current;
    element?.addEventListener("beforeinput", onBeforeInput);
    return () => element?.removeEventListener("beforeinput", onBeforeInput);
  }, []);

  const shown = query?.range[0] === dismissedStart ? undefined : query;
  const sections =
    (shown?.kind === "mention" && roster && mentionSuggestions(roster, shown.text)) ||
    (shown?.kind === "command" && commandMenu && commandSuggestions(commandMenu, shown.text, t)) ||
    [];
  const items = sections.flatMap((section) => section.items);
  const active = items[activeIndex % items.length];
  const choose = ({ token }: Suggestion) => editor.current?.insert(`${token} `, query?.range);

  function togglePin(key: string) {
    setActiveIndex(0);
    commandMenu?.onTogglePin?.(key);
  }

  function handleMentionListKey(event: KeyboardEvent): boolean {
    if (!active || event.shiftKey) return false;
    const pinKey = active.command && commandPinKey(active.command);
    if (event.key === "Enter" && event.altKey && pinKey) togglePin(pinKey);
    else if (event.key === "Enter" || event.key === "Tab") choose(active);
    else if (event.key === "ArrowDown") setActiveIndex((activeIndex + 1) % items.length);
    else if (event.key === "ArrowUp") setActiveIndex((activeIndex + items.length - 1) % items.length);
    else return false;
    return true;
  }

  function handleEditingKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
    const chord = (ctrlKey || metaKey) && !altKey;
    const letter = chord ? shortcutKey(event).toLowerCase() : "";
    if (key === "Enter") {
      const sends = chord || (props.sendBehavior !== "COMMAND_ENTER" && !shiftKey && !altKey);
      if (!sends || !props.onSubmit) editor.current?.insert("\n");
      else if (!isCopyingFiles()) props.onSubmit();
    } else if (letter === "z" && !shiftKey) editor.current?.undo();
    else if (letter === "z" || (letter === "y" && ctrlKey)) editor.current?.redo();
    else return false;
    return true;
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return event.stopPropagation();
    if (handleMentionListKey(event) || handleEditingKey(event)) event.preventDefault();
    else if (!event.defaultPrevented) props.onKeyDown?.(event);
  }

  function handleComposerPaste(event: ClipboardEvent) {
    props.onPaste?.(event);
    if (event.defaultPrevented) return;
    event.preventDefault();
    const { files, types } = event.clipboardData;
    const text = event.clipboardData.getData("text/plain");
    // Office programs put a picture of the copied text beside it.
    const isRichText = text !== "" && types.includes("text/html");
    const { onPasteFiles, pastesOriginals } = props;
    if (files.length === 0 || !onPasteFiles || isRichText) editor.current?.paste(text);
    else if (pastesOriginals) onPasteFiles([...files]);
    else void copyFiles(Array.from(files, withOwnName)).then(onPasteFiles);
  }

  /** The browser would copy chips and emoji otherwise than they are written. */
  function handleComposerCopy(event: ClipboardEvent) {
    const text = editor.current?.copySelection();
    if (!text) return;
    event.preventDefault();
    event.clipboardData.setData("text/plain", text);
    if (event.type === "cut") editor.current?.insert("");
  }

  function onComposition(started: boolean) {
    setComposing(started);
    editor.current?.setComposing(started);
  }

  return (
    <Popover open={sections.length > 0} onOpenChange={() => setDismissedStart(query?.range[0])}>
      <PopoverAnchor data-slot="message-editor" className="relative">
        {tailTemplates}
        <div
          ref={root}
          contentEditable
          role="textbox"
          aria-multiline="true"
          enterKeyHint={props.onSubmit && props.sendBehavior !== "COMMAND_ENTER" ? "send" : "enter"}
          aria-label={props.label}
          aria-placeholder={props.placeholder}
          aria-autocomplete="list"
          aria-controls={sections.length > 0 ? listId : undefined}
          aria-activedescendant={active && `${listId}-active`}
          spellCheck={false}
          className={cn("max-h-64 overflow-y-auto whitespace-pre-wrap outline-none", props.className)}
          onInput={({ nativeEvent }) => editor.current?.readInput(nativeEvent.inputType)}
          onCompositionStart={() => onComposition(true)}
          onCompositionEnd={() => onComposition(false)}
          onKeyDown={onKeyDown}
          onSelect={() => {
            editor.current?.rememberSelection();
            trackMentionQuery();
          }}
          onBlur={() => setQuery(undefined)}
          onPaste={handleComposerPaste}
          onCopy={handleComposerCopy}
          onCut={handleComposerCopy}
          onDragStart={({ dataTransfer }) => {
            const text = editor.current?.copySelection();
            if (text) dataTransfer.setData("text/plain", text);
          }}
          onClick={({ target }) => {
            const chip = (target as Element).closest(".cvn-mention-chip__remove")?.closest(MENTION_CHIP);
            if (chip) editor.current?.removeMentionChip(chip);
          }}
        />
        {value === "" && !composing && (
          <p
            aria-hidden="true"
            className={cn(props.className, "pointer-events-none absolute inset-0 truncate text-muted")}
          >
            {props.placeholder}
          </p>
        )}
      </PopoverAnchor>
      <PopoverContent
        id={listId}
        role="listbox"
        aria-label={t(`desktop.workbench.${shown?.kind === "mention" ? "mentions" : "commands"}.label`)}
        side="top"
        sideOffset={8}
        className="max-h-[min(20rem,var(--radix-popover-content-available-height))] w-(--radix-popover-trigger-width) p-1"
        onOpenAutoFocus={preventDefault}
        onCloseAutoFocus={preventDefault}
        onFocusOutside={preventDefault}
        // The caret stays in the editor.
        onMouseDown={preventDefault}
      >
        <SuggestionList
          sections={sections}
          active={active}
          activeId={`${listId}-active`}
          pins={{ pinnedKeys: commandMenu?.pinnedKeys, onTogglePin: commandMenu?.onTogglePin && togglePin }}
          onRetry={roster?.onRetryMentionCategory}
          onActivate={(item) => setActiveIndex(items.indexOf(item))}
          onChoose={choose}
        />
      </PopoverContent>
    </Popover>
  );
}
