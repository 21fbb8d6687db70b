/*
 * Turns stored text into editable DOM and back, and maps offsets in that text to places in the
 * DOM. Rendering cuts the text at its references and keeps each one, exactly as written, in its
 * chip's data-variable-token attribute. Reading, copying, caret offsets and the search for a
 * neighbouring chip all go by that attribute, so what a chip displays never reaches the stored
 * text.
 */
import type { VariableDescription } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { renderVariableChip } from "./chip.ts";

/**
 * A field's text as a document in which each reference is one chip. Offsets count the units of the stored text, and
 * a chip counts as its reference.
 */
const REFERENCE = /\{\{\s*([^}]+?)\s*\}\}/g;
/**
 * In upper case, as tagName gives the names of HTML elements.
 */
const BLOCKS = new Set(["DIV", "P", "LI", "PRE", "BLOCKQUOTE", "H1", "H2", "H3", "H4", "H5", "H6"]);

export type DescribeVariable = (name: string) => VariableDescription | undefined;

const isElement = (node: Node): node is HTMLElement => node.nodeType === 1;
const isText = (node: Node): node is Text => node.nodeType === 3;
const tokenOf = (node: Node): string | undefined =>
  isElement(node) ? node.dataset["variableToken"] : undefined;

export function renderVariableTokenText(
  root: HTMLElement,
  text: string,
  describe: DescribeVariable,
  defaultGroup: string,
): void {
  const nodes: (Node | string)[] = [];
  let end = 0;
  // For "ab{{x.y}}cd" the match has index 2 and length 7: "ab" is pushed, end becomes 9, and "cd"
  // follows after the loop. Between two touching references no empty text node is made.
  for (const { 0: token, 1: name = "", index } of text.matchAll(REFERENCE)) {
    if (index > end) nodes.push(text.slice(end, index));
    end = index + token.length;
    const isSystem = name.startsWith("sys.");
    // A name that nobody can describe still becomes a chip, labelled with the name itself.
    const found = describe(name) ?? {
      group: isSystem ? "SYSTEM" : defaultGroup,
      chipPrefix: isSystem ? "SYSTEM" : "",
      label: name,
    };
    const chip = root.ownerDocument.createElement("span");
    // Keeps the spaces inside the braces too, so that "{{  b.c }}" is read back unchanged.
    chip.dataset["variableToken"] = token;
    // Makes the browser treat the chip as one piece that the caret can't enter by typing.
    chip.contentEditable = "false";
    renderVariableChip(chip, found.chipPrefix, found.label, found.isBroken ? "danger" : "accent");
    nodes.push(chip);
  }
  if (end < text.length) nodes.push(text.slice(end));
  // Without it, an empty last line has no height.
  if (text.endsWith("\n")) nodes.push(root.ownerDocument.createElement("br"));
  root.replaceChildren(...nodes);
}

// A browser puts these in to keep spaces and carets visible.
const normalize = (text: string) => text.replaceAll("\u00a0", " ").replaceAll("\u200b", "");

/**
 * Joins the text of the nodes in document order. A line break is added where a block begins or has
 * just ended, unless the text so far is empty or already ends in one. So "a" followed by a div
 * holding only a br gives "a\n\n", of which readField drops the last break.
 */
export function extractVariableTokenText(nodes: Iterable<Node>, normalizes = true): string {
  let text = "";
  let isAfterBlock = false;
  for (const node of nodes) {
    const isBlock = isElement(node) && BLOCKS.has(node.tagName);
    if ((isBlock || isAfterBlock) && text !== "" && !text.endsWith("\n")) text += "\n";
    isAfterBlock = isBlock;
    if (isText(node)) text += node.data;
    else if (isElement(node))
      text +=
        tokenOf(node) ??
        (node.tagName === "BR" ? "\n" : extractVariableTokenText(node.childNodes, normalizes));
  }
  return normalizes ? normalize(text) : text;
}

/** What the field holds. A last line break only gives its line a height. */
export function readField(root: HTMLElement): string {
  const nodes = [...root.childNodes];
  const last = nodes.at(-1);
  // This is the br that rendering adds after a final line break: "a\n" is shown as that text plus
  // a br, and without the slice would come back as "a\n\n".
  if (last && isElement(last) && last.tagName === "BR") return extractVariableTokenText(nodes.slice(0, -1));
  return extractVariableTokenText(nodes).replace(/\n$/, "");
}

/** Selects from one offset to another, or places the caret. */
export function selectTextOffsets(root: HTMLElement, start: number, end = start): void {
  const { ownerDocument } = root;
  const range = ownerDocument.createRange();
  range.selectNodeContents(root);
  let left: number;
  // Walks the tree depth first, using up `left` at each text node or chip until the offset falls
  // in one. An offset on a border stays at the end of the earlier node. A br has no children and
  // uses up nothing.
  function place(node: Node, edge: "Start" | "End"): boolean {
    const length = isText(node) ? node.length : tokenOf(node)?.length;
    if (length === undefined) return [...node.childNodes].some((child) => place(child, edge));
    if (left > length) {
      left -= length;
      return false;
    }
    // An offset inside a chip can't be shown, so anything but its very start goes after it.
    if (isText(node)) range[`set${edge}`](node, left);
    else range[left === 0 ? (`set${edge}Before` as const) : (`set${edge}After` as const)](node);
    return true;
  }
  // The end must come first. An offset beyond the text collapses the range to its end, so
  // selecting 1 to 99 in a shorter text would lose a start that had been set before.
  const points = [
    ["End", end],
    ["Start", start],
  ] as const;
  for (const [edge, offset] of points) {
    left = Math.max(0, offset);
    if (!place(root, edge)) range.collapse(false);
  }
  const selection = ownerDocument.getSelection();
  // Browsers may ignore an added range while another is still selected.
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/**
 * Both ends must lie in the field; a selection that reaches out of it counts as none.
 */
const selectionIn = (root: HTMLElement): Range | undefined => {
  const selection = root.ownerDocument.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && root.contains(range.startContainer) && root.contains(range.endContainer)
    ? range
    : undefined;
};

/** Of the caret; undefined while it stands elsewhere. */
export function caretOffset(root: HTMLElement): number | undefined {
  const range = selectionIn(root);
  if (!range) return undefined;
  // Measures the text from the field's start to the caret with the same reader that yields the
  // stored text, so a chip counts as its whole reference. For a wider selection this gives the
  // offset of its start.
  const before = root.ownerDocument.createRange();
  before.selectNodeContents(root);
  before.setEnd(range.startContainer, range.startOffset);
  return extractVariableTokenText(before.cloneContents().childNodes).length;
}

/** The chip that a key would delete. */
export function findAdjacentVariableToken(
  root: HTMLElement,
  direction: "backward" | "forward",
): HTMLElement | undefined {
  const range = selectionIn(root);
  // With a selection, the key deletes that and not a neighbour.
  if (!range?.collapsed) return undefined;
  const isBackward = direction === "backward";
  const { startContainer: container, startOffset: offset } = range;
  let node: Node | null;
  if (isText(container)) {
    // Inside a text node a chip can only be adjacent at the edge the key points to; elsewhere the
    // key deletes a character.
    if (offset !== (isBackward ? 0 : container.length)) return undefined;
    node = isBackward ? container.previousSibling : container.nextSibling;
  } else node = container.childNodes[isBackward ? offset - 1 : offset] ?? null;
  // Editing can leave empty text nodes beside a chip, and these are stepped over. The first one
  // with characters ends the search.
  for (; node; node = isBackward ? node.previousSibling : node.nextSibling) {
    if (tokenOf(node) !== undefined) return node as HTMLElement;
    if (isText(node) && node.length > 0) return undefined;
  }
  return undefined;
}

/** Through the browser's own command, so that its undo brings back what stood there. */
export function deleteSelection(document: Document): void {
  if (!document.execCommand("delete")) document.getSelection()?.deleteFromDocument();
}

/** References are copied as they are written, not as their chips read. */
export function copyVariableTokenSelection(
  event: Pick<ClipboardEvent, "clipboardData" | "preventDefault">,
  root: HTMLElement,
  { isCut = false, isReadOnly = false } = {},
): void {
  if (isCut && isReadOnly) return event.preventDefault();
  const range = selectionIn(root);
  if (!range || range.collapsed) return;
  const content = range.cloneContents();
  // Without a chip the browser's own copy or cut already does the right thing, so the event is
  // left alone.
  if (!content.querySelector("[data-variable-token]")) return;
  event.clipboardData?.setData("text/plain", extractVariableTokenText(content.childNodes));
  // The browser keeps the data set above only if its default is prevented. That also stops its
  // removal of cut text, which therefore follows here, after the content has been read.
  event.preventDefault();
  if (isCut) deleteSelection(root.ownerDocument);
}
