/*
 * Edits plain text with {{…}} references in a contentEditable element whose live content is in the
 * DOM, not in React. Typing flows from the DOM through read to commit, which notes the text in
 * `shown` and reports it at once or after a pause. A value from outside flows the other way,
 * through sync and render, which redraw only what `shown` doesn't already match. Picks from the
 * menu, completions and pasted references all go through insertAt, so that they share one undo
 * path and one way of placing the caret.
 */
import {
  describeVariable,
  type VariableOption,
} from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { pastedPlainText } from "@corvane/client-sdk/validation/values.ts";
import Braces from "lucide-react/icons/braces";
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
} from "react";
import { cn } from "../../../components/cn.ts";
import { isComposing } from "../../../components/forms/composition.ts";
import { useFieldControl } from "../../../components/forms/Field.tsx";
import { controlClass } from "../../../components/forms/Input.tsx";
import { Tooltip } from "../../../components/overlays/Tooltip.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { CompletionList, type Completion, type Completions } from "./CompletionList.tsx";
import {
  caretOffset,
  copyVariableTokenSelection,
  deleteSelection,
  findAdjacentVariableToken,
  readField,
  renderVariableTokenText,
  selectTextOffsets,
} from "./document.ts";
import { caretRect } from "./placement.ts";
import { VariablePicker } from "./VariablePicker.tsx";
import { useOncePer } from "../../../data/useOncePer.ts";

/**
 * Typing this opens the variable menu, and the picked reference then takes its place.
 */
const TRIGGER = "{{";
/** Nothing that somebody may want to edit by hand. */
const UNWRITTEN = /^\s*(\[\]|\{\{[^{}]*\}\})?\s*$/;

export interface VariableTextProps {
  readonly "aria-label": string;
  readonly value: string;
  /**
   * Gets the plain text: on each change without a delay, otherwise after the pause, on blur or on
   * unmount, whichever comes first.
   */
  readonly onValueChange: (value: string) => void;
  readonly multiline?: boolean;
  /** The field holds one reference and nothing else: a click offers what to refer to, and replaces it. */
  readonly replaces?: boolean;
  readonly filter?: ((options: readonly VariableOption[]) => readonly VariableOption[]) | undefined;
  readonly placeholder?: string;
  readonly disabled?: boolean;
  readonly className?: string;
  /** How long to wait after the last key before the value counts. */
  readonly commitDelayMs?: number;
  /** Each higher number opens the variable menu. */
  readonly menuRequest?: number;
  /** The words that fit where the caret stands. */
  readonly complete?: ((text: string, caret: number) => Completions | undefined) | undefined;
}

/**
 * Bounds what is drawn. The arrow keys move through this shortened list too.
 */
const MAX_COMPLETIONS = 50;

/** A text in which references to other steps' results are chips. What it stores is plain text. */
export function VariableText({
  value,
  onValueChange,
  multiline = false,
  replaces = false,
  filter,
  placeholder,
  disabled = false,
  className,
  commitDelayMs = 0,
  menuRequest = 0,
  complete,
  ...rest
}: VariableTextProps) {
  const t = useTranslate();
  const { graph } = useInspector();
  const control = useFieldControl();
  const ref = useRef<HTMLDivElement>(null);
  /** What the document shows. Typing changes it first, and then the value. */
  const shown = useRef({ text: "", names: "" });
  // An offset into the plain text. It outlives the selection, which leaves the field when the
  // picker takes the focus.
  const lastCaret = useRef<number>(undefined);
  // execCommand fires its input event before it returns. While this is set, read ignores that
  // event, so a half-done insertion is neither reported nor answered with a menu.
  const isInserting = useRef(false);
  /** Typed, but not reported yet. */
  const [waiting, setWaiting] = useState<string>();
  // The caret is kept from the moment of opening, because a pick happens with the focus in the
  // picker.
  const [menu, setMenu] = useState<{
    readonly field: HTMLElement;
    readonly anchor: ReturnType<typeof caretRect>;
    readonly caret: number | undefined;
  }>();
  const [completions, setCompletions] = useState<
    Completions & { readonly active: number; readonly anchor: ReturnType<typeof caretRect> }
  >();
  // Tracked apart from `value`, which lags behind the DOM while a delayed text waits. The
  // placeholder has to go with the first key.
  const [isEmpty, setEmpty] = useState(value === "");

  const describe = useCallback((name: string) => describeVariable(name, graph.nodes, t), [graph.nodes, t]);
  // Rebuilds the field's content, and the caret is lost with the old nodes. Callers that need it
  // set it again afterwards.
  const render = (text: string) => {
    if (ref.current) renderVariableTokenText(ref.current, text, describe, t("orchestration.variables.title"));
    setEmpty(text === "");
  };
  // Chips follow when a step is renamed or deleted.
  const names = [...value.matchAll(/\{\{\s*([^}]+?)\s*\}\}/g)]
    .map(([, name = ""]) => JSON.stringify(describe(name)))
    .join();
  // Typing "ab" puts "ab" into `shown` before the value comes back, so the two match and nothing
  // is redrawn under the caret. Text still waiting is newer than `value` and must not be
  // overwritten by it. New names alone don't redraw a field that has the focus, but a different
  // value does.
  const sync = useEffectEvent(() => {
    const isTyping = ref.current === document.activeElement;
    if (
      waiting !== undefined ||
      (value === shown.current.text && (names === shown.current.names || isTyping))
    )
      return;
    // Has to be read before render replaces the nodes that the selection points into.
    const caret = isTyping && ref.current ? caretOffset(ref.current) : undefined;
    shown.current = { text: value, names };
    render(value);
    if (caret !== undefined && ref.current) selectTextOffsets(ref.current, caret);
  });
  // A layout effect, so the browser never paints the old content for a new value.
  useLayoutEffect(() => sync(), [value, names]);

  // Does nothing unless a text is waiting, so blur, timer and unmount can each call it without
  // reporting the same text twice.
  const flush = () => {
    if (waiting === undefined) return;
    setWaiting(undefined);
    onValueChange(waiting);
  };
  const flushAfterPause = useEffectEvent(flush);
  // Each new text cancels the timer and starts another. With a delay of 300, keys at 0 and 200 ms
  // lead to one report at 500 ms.
  useEffect(() => {
    if (waiting === undefined) return;
    const timer = setTimeout(() => flushAfterPause(), commitDelayMs);
    return () => clearTimeout(timer);
  }, [waiting, commitDelayMs]);
  // Reports what still waits when the field goes away in the middle of a pause.
  useEffect(() => () => flushAfterPause(), []);
  // `shown` is set before the value is reported, so that sync recognises the value on its return
  // and leaves the DOM alone.
  const commit = (text: string) => {
    shown.current = { ...shown.current, text };
    setEmpty(text === "");
    if (commitDelayMs > 0) setWaiting(text);
    else onValueChange(text);
  };

  // Without an argument the caret comes from the DOM, or from the last known place if the DOM
  // gives none. Completions close first, so the two lists never compete for the keys.
  const openMenu = (caret = ref.current ? (caretOffset(ref.current) ?? lastCaret.current) : undefined) => {
    const field = ref.current;
    if (!field || disabled) return;
    setCompletions(undefined);
    setMenu({ field, anchor: caretRect(field), caret });
  };
  useOncePer(menuRequest || undefined, () => openMenu());

  /** Puts a text at an offset, in place of what was typed just before it. */
  function insertAt(offset: number, text: string, replaced: number) {
    const root = ref.current;
    if (!root) return;
    // For "Hi {{" with offset 5, replaced 2 and the text "{{a}}", `start` is "Hi ", `next` is "Hi
    // {{a}}" and the caret ends up at 8.
    const current = readField(root);
    const start = current.slice(0, Math.max(0, offset - replaced));
    const next = start + text + current.slice(offset);
    root.focus();
    // Selects what is to be replaced, since the insert command puts its content in place of the
    // selection.
    selectTextOffsets(root, start.length, offset);
    // A detached element, used only to get the markup of the chips for the insert command.
    const content = root.ownerDocument.createElement("div");
    renderVariableTokenText(content, text, describe, t("orchestration.variables.title"));
    // Through the browser's own command, so that its undo goes past this.
    isInserting.current = true;
    document.execCommand("insertHTML", false, content.innerHTML);
    isInserting.current = false;
    // The browser may insert something other than what was asked for. Then the field is redrawn
    // from `next`, which is the text that commit reports.
    if (readField(root) !== next) render(next);
    selectTextOffsets(root, start.length + text.length);
    lastCaret.current = start.length + text.length;
    commit(next);
  }
  function insertReference(reference: string) {
    const root = ref.current;
    if (!root) return;
    const text = readField(root);
    // The caret from the menu's opening comes first, then the last known one, then the end of the
    // text. `menu` is this render's value, so closing it on the next line doesn't change the
    // result.
    const caret = menu?.caret ?? lastCaret.current ?? text.length;
    setMenu(undefined);
    if (replaces) {
      // Offset and replaced length both span the whole text, so nothing of the old one is left.
      return insertAt(text.length, reference, text.length);
    }
    // Takes away a "{{" typed just before the caret, as the reference brings its own braces.
    insertAt(caret, reference, text.slice(0, caret).endsWith(TRIGGER) ? TRIGGER.length : 0);
  }

  // Takes over what the DOM now holds after an edit and decides what to offer next. It must not
  // run during composition, when the text is unfinished.
  function read(inputType = "") {
    const root = ref.current;
    if (!root || isInserting.current) return;
    const raw = readField(root);
    // One space for one line break keeps the length, so caret offsets stay valid.
    const text = multiline ? raw : raw.replaceAll("\n", " ");
    lastCaret.current = caretOffset(root);
    commit(text);
    // Whoever goes back or forth isn't asking for anything to choose from.
    if (inputType.startsWith("history")) return setCompletions(undefined);
    const caret = lastCaret.current ?? 0;
    const found = complete?.(text, caret);
    const items = found?.items.slice(0, MAX_COMPLETIONS) ?? [];
    // Each edit starts again at the first item. The state is never set with an empty list, which
    // the index arithmetic in onCompletionKey relies on.
    setCompletions(
      found && items.length > 0 ? { ...found, items, active: 0, anchor: caretRect(root) } : undefined,
    );
    // "{{" opens the menu, but not with a "}" right after the caret: inside "{{}}" a reference is
    // already closed.
    const isTrigger = text.slice(0, caret).endsWith(TRIGGER) && !text.slice(caret).startsWith("}");
    // Runs after the completions were set and clears them again, so the menu wins.
    if (isTrigger) openMenu(caret);
  }
  const completeWith = ({ label }: Completion, { prefix }: Completions) => {
    setCompletions(undefined);
    // With the prefix "le" at caret 2, the label "length" replaces offsets 0 to 2.
    insertAt(lastCaret.current ?? 0, label, prefix.length);
  };
  // Tells whether the key was used up. Any other key returns false and edits the text as usual,
  // with the list still open.
  function onCompletionKey(key: string, given: NonNullable<typeof completions>): boolean {
    const { active, items } = given;
    const chosen = items[active];
    // Both directions wrap. With three items, down from 2 gives 3 % 3 = 0, and up from 0 gives 3 -
    // 1 = 2.
    if (key === "ArrowDown") setCompletions({ ...given, active: (active + 1) % items.length });
    else if (key === "ArrowUp") setCompletions({ ...given, active: (active || items.length) - 1 });
    else if (key === "Escape") setCompletions(undefined);
    else if ((key === "Enter" || key === "Tab") && chosen) completeWith(chosen, given);
    else return false;
    return true;
  }
  // The browser's command fires an input event, so read reports the text without a further call,
  // and undo covers it.
  const insertText = (text: string) => document.execCommand("insertText", false, text);

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    // Shortcuts further up don't see an input method's keys.
    if (isComposing(event)) return event.stopPropagation();
    // The open list gets the key first. Otherwise Enter would break the line instead of taking the
    // completion.
    if (completions && onCompletionKey(event.key, completions)) {
      event.stopPropagation();
      return event.preventDefault();
    }
    if (event.key === "Enter") {
      // Left untouched for a handler further up.
      if (event.ctrlKey || event.metaKey) return;
      // The browser's own Enter is always suppressed: a multiline field gets a line break by
      // command, and a single-line field gets nothing.
      event.preventDefault();
      if (multiline) document.execCommand("insertLineBreak");
      return;
    }
    if ((event.key !== "Backspace" && event.key !== "Delete") || !ref.current) return;
    // Only a chip right beside the caret needs help. Without one the browser deletes as usual.
    const chip = findAdjacentVariableToken(ref.current, event.key === "Delete" ? "forward" : "backward");
    if (!chip) return;
    event.preventDefault();
    const range = document.createRange();
    // Selects the chip as a whole, so that one key removes the entire reference and never leaves
    // part of it.
    range.selectNode(chip);
    const selection = document.getSelection();
    selection?.removeAllRanges();
    selection?.addRange(range);
    deleteSelection(document);
    // Reports the text without the chip and looks for completions at the new caret.
    read();
  }

  // One tooltip serves the whole field. Its text comes from the nearest data-tooltip around the
  // pointer, and leaving a chip for plain text clears it.
  const [tooltip, setTooltip] = useState<string>();
  return (
    <div className="relative">
      <Tooltip content={tooltip && <span className="orchestration-variable-tooltip">{tooltip}</span>}>
        <div
          ref={ref}
          role="textbox"
          tabIndex={disabled ? -1 : 0}
          contentEditable={!disabled}
          suppressContentEditableWarning
          spellCheck={false}
          data-slot="variable-text"
          {...control}
          aria-multiline={multiline}
          aria-disabled={disabled}
          className={cn(
            controlClass,
            "relative wrap-anywhere whitespace-pre-wrap aria-disabled:opacity-45",
            multiline && "max-h-96 min-h-24 resize-y overflow-y-auto py-1.5",
            className,
          )}
          onClick={() => replaces && UNWRITTEN.test(shown.current.text) && openMenu()}
          onInput={({ nativeEvent }) => {
            // Input events during composition are skipped; onCompositionEnd reads the finished
            // text once.
            const { isComposing: isUnfinished, inputType } = nativeEvent as InputEvent;
            if (!isUnfinished) read(inputType);
          }}
          onCompositionEnd={() => read()}
          onKeyDown={onKeyDown}
          onSelect={() => {
            const caret = ref.current ? caretOffset(ref.current) : undefined;
            // If the DOM gives no caret, the last known one stays, for a later insertion to use.
            if (caret !== undefined) lastCaret.current = caret;
          }}
          onPointerOver={({ target }) =>
            setTooltip(
              target instanceof Element
                ? target.closest<HTMLElement>("[data-tooltip]")?.dataset["tooltip"]
                : undefined,
            )
          }
          onBlur={() => {
            // Leaving the field ends the pause early, so a click elsewhere finds the value up to
            // date.
            flush();
            setCompletions(undefined);
            // References that were typed by hand become chips.
            const root = ref.current;
            // Only text directly inside the field can match, because an element's nodeValue is
            // null. The opening menu takes the focus and so blurs the field too, but then the
            // content stays as it is.
            const typed =
              root && [...root.childNodes].some((node) => /\{\{[^}]+\}\}/.test(node.nodeValue ?? ""));
            if (typed && !menu) render(readField(root));
          }}
          onPaste={(event) => {
            // The browser would paste formatted content. Only the plain text is taken, with its
            // line ends unified.
            event.preventDefault();
            const copied = event.clipboardData.getData("text/plain").replaceAll("\r\n", "\n");
            const text = pastedPlainText(copied);
            const root = ref.current;
            if (!root || !text) return;
            // Without references the plain command is enough, and its input event leads to read.
            // With them insertAt is needed to draw the chips.
            if (!text.includes(TRIGGER)) {
              insertText(multiline ? text : text.replaceAll("\n", " "));
              return;
            }
            // insertAt replaces only what stands before its offset, here nothing, so selected text
            // has to go first.
            if (document.getSelection()?.isCollapsed === false) deleteSelection(document);
            insertAt(caretOffset(root) ?? readField(root).length, text, 0);
          }}
          onDrop={(event) => event.preventDefault()}
          onCopy={(event) => ref.current && copyVariableTokenSelection(event, ref.current)}
          onCut={(event) => {
            if (!ref.current) return;
            copyVariableTokenSelection(event, ref.current, { isCut: true, isReadOnly: disabled });
            // With the default prevented, the browser doesn't cut by itself and so fires no input
            // event. The text has to be read here.
            if (event.isDefaultPrevented()) read();
          }}
          {...rest}
        />
      </Tooltip>
      {isEmpty && (
        <span
          aria-hidden="true"
          className="pointer-events-none absolute inset-x-2.5 top-1.5 truncate text-muted"
        >
          {placeholder ?? t("orchestration.variables.quickInsert")}
        </span>
      )}
      {menu && (
        <VariablePicker
          field={menu.field}
          anchor={menu.anchor}
          filter={filter}
          onPick={insertReference}
          onClose={() => setMenu(undefined)}
        />
      )}
      {completions && (
        <CompletionList
          items={completions.items}
          active={completions.active}
          anchor={completions.anchor}
          onPick={(completion) => completeWith(completion, completions)}
        />
      )}
    </div>
  );
}

/** Opens the menu of the field beside it, whose focus and caret it leaves alone. */
export function InsertVariableButton({
  disabled,
  onClick,
}: {
  readonly disabled: boolean;
  readonly onClick: () => void;
}) {
  const t = useTranslate();
  // Pressing the mouse would move the focus to the button and set off the field's blur handler
  // before the click arrives. Preventing the default of mouse down stops that, and the click still
  // fires.
  return (
    <Tooltip content={t("orchestration.llm.promptVariableHelp")}>
      <button
        type="button"
        aria-label={t("orchestration.llm.insertVariable")}
        disabled={disabled}
        className="rounded-sm px-1.5 font-mono text-sm text-muted hover:bg-fill hover:text-ink disabled:opacity-45"
        onMouseDown={(event) => event.preventDefault()}
        onClick={onClick}
      >
        <Braces aria-hidden="true" className="size-4" />
      </button>
    </Tooltip>
  );
}
