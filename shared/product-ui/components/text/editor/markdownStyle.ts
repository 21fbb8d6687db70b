/*
 * Sets how the Markdown editor looks, in two layers: the highlighting styles the text by the
 * syntax tags that the parser gives it, and the theme styles the editor around it, with its caret,
 * links, task boxes, completion list and search panel. Both take their colours from the page's CSS
 * variables.
 */
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";

/**
 * Refers to a variable instead of a value, so the colours follow the page without a new theme.
 */
const color = (name: string) => `var(--color-${name})`;

/** The marks stay visible, so that no line moves under the caret. */
const highlighting = HighlightStyle.define([
  { tag: tags.heading1, fontSize: "1.375rem", lineHeight: "2rem", fontWeight: "600" },
  { tag: tags.heading2, fontSize: "1.125rem", lineHeight: "1.75rem", fontWeight: "600" },
  { tag: tags.heading3, fontSize: "1rem", fontWeight: "600" },
  { tag: tags.heading, fontWeight: "600" },
  { tag: tags.strong, fontWeight: "600" },
  { tag: tags.emphasis, fontStyle: "italic" },
  { tag: tags.strikethrough, textDecoration: "line-through" },
  { tag: tags.monospace, fontFamily: "var(--font-mono)", fontSize: "0.92em" },
  { tag: tags.quote, color: color("muted") },
  { tag: [tags.link, tags.url], color: color("accent-ink") },
  {
    tag: [tags.processingInstruction, tags.contentSeparator, tags.labelName, tags.meta],
    color: color("muted"),
    fontWeight: "400",
  },
]);

/**
 * "&" is the editor's own element: its full height and the zero minimum let the scroller inside it
 * scroll instead of growing with the text. The 40vh below the content let the last lines be
 * scrolled up from the lower edge. The long selector for the selection is there to outweigh the
 * base theme's rule for a focused editor. The classes for wiki links and tasks aren't
 * CodeMirror's: they must stay the same as those which the decorations set. In a completion the
 * detail stands below its label, because the item is a column.
 */
const theme = EditorView.theme({
  "&": { height: "100%", minHeight: "0", flexGrow: "1", color: color("ink"), fontSize: "0.9375rem" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "inherit", lineHeight: "1.625rem", overflow: "auto" },
  ".cm-content": {
    maxWidth: "45rem",
    width: "100%",
    margin: "0 auto",
    padding: "0.5rem 1.5rem 40vh",
    caretColor: color("accent-ink"),
  },
  ".cm-line": { padding: "0" },
  ".cm-cursor, .cm-dropCursor": { borderLeftColor: color("accent-ink"), borderLeftWidth: "2px" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground": {
    backgroundColor: `color-mix(in srgb, ${color("accent-ink")} 24%, transparent)`,
  },
  ".cm-wiki-mark": { color: color("muted") },
  ".cm-wiki-link": {
    color: color("accent-ink"),
    textDecoration: "underline",
    textDecorationColor: `color-mix(in srgb, ${color("accent-ink")} 45%, transparent)`,
    textUnderlineOffset: "3px",
  },
  ".cm-task": {
    width: "1rem",
    height: "1rem",
    margin: "0 0.125rem",
    verticalAlign: "-0.1875rem",
    accentColor: color("accent"),
  },
  ".cm-tooltip.cm-tooltip-autocomplete": {
    overflow: "hidden",
    border: `1px solid ${color("line")}`,
    borderRadius: "var(--radius-lg)",
    backgroundColor: color("raised"),
    boxShadow: "var(--shadow-overlay)",
  },
  ".cm-tooltip.cm-tooltip-autocomplete > ul": {
    width: "20rem",
    maxHeight: "18rem",
    padding: "0.25rem",
    fontFamily: "inherit",
  },
  ".cm-tooltip.cm-tooltip-autocomplete > ul > li": {
    display: "flex",
    flexDirection: "column",
    padding: "0.25rem 0.625rem",
    borderRadius: "var(--radius-sm)",
    lineHeight: "1.375rem",
  },
  ".cm-tooltip.cm-tooltip-autocomplete > ul > li[aria-selected]": {
    backgroundColor: color("fill"),
    color: color("ink"),
  },
  ".cm-completionLabel": { overflow: "hidden", textOverflow: "ellipsis" },
  ".cm-completionMatchedText": { textDecoration: "none", fontWeight: "600", color: color("accent-ink") },
  ".cm-completionDetail": {
    margin: "0",
    overflow: "hidden",
    textOverflow: "ellipsis",
    fontStyle: "normal",
    fontSize: "0.75rem",
    lineHeight: "1.125rem",
    color: color("muted"),
  },
  ".cm-panels": { backgroundColor: color("canvas"), color: color("ink"), borderColor: color("line") },
  ".cm-panels.cm-panels-top": { borderBottom: `1px solid ${color("line")}` },
  ".cm-panel.cm-search": { padding: "0.5rem 2rem 0.5rem 0.75rem", fontSize: "0.8125rem" },
  ".cm-textfield": {
    border: `1px solid ${color("edge")}`,
    borderRadius: "var(--radius-md)",
    backgroundColor: color("surface"),
    fontSize: "0.8125rem",
  },
  ".cm-button": {
    border: `1px solid ${color("line")}`,
    borderRadius: "var(--radius-md)",
    backgroundImage: "none",
    backgroundColor: color("surface"),
    fontSize: "0.8125rem",
  },
  ".cm-searchMatch": { backgroundColor: color("warning-soft") },
  ".cm-searchMatch.cm-searchMatch-selected": { outline: `1px solid ${color("warning-ink")}` },
});

/**
 * The most specific tag decides: a heading of level 1 gets its own size, while one of level 4 has
 * no rule and falls back to tags.heading, which sets only the weight.
 */
export const markdownStyle = [theme, syntaxHighlighting(highlighting)];
