/*
 * Puts together what an editor for Markdown needs: history, keys, search, styles, completion and
 * the language. The language has two forms, the Markdown body alone and the same body below YAML
 * properties, and a compartment in each state switches between them as the first line changes.
 */
import {
  autocompletion,
  closeBrackets,
  closeBracketsKeymap,
  completionKeymap,
} from "@codemirror/autocomplete";
import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { yamlFrontmatter } from "@codemirror/lang-yaml";
import { Language, LanguageSupport } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { Compartment, EditorState, Prec, type Extension, type Text } from "@codemirror/state";
import { drawSelection, dropCursor, EditorView, keymap } from "@codemirror/view";
import type { Translate } from "@corvane/localization";
import { boundedParagraphs } from "./boundedParagraphs.ts";
import { QuickReuse } from "./quickReuse.ts";
import { completeWikiNames, followLinks, wikiLinkMarks, type WikiLinkPort } from "./wikiLinks.ts";
import { listKeys } from "./listKeys.ts";
import { markdownStyle } from "./markdownStyle.ts";
import { taskBoxes } from "./taskBoxes.ts";

/**
 * The names on the left are the phrases that CodeMirror's search panel asks for, and must match
 * them to the letter: one that isn't found is shown as it is, in English. Those on the right are
 * keys for the translation.
 */
const SEARCH_PHRASES = {
  Find: "markdownEditor.find",
  Replace: "markdownEditor.replaceWith",
  next: "markdownEditor.next",
  previous: "markdownEditor.previous",
  all: "markdownEditor.all",
  "match case": "markdownEditor.matchCase",
  regexp: "markdownEditor.regexp",
  "by word": "markdownEditor.byWord",
  replace: "markdownEditor.replace",
  "replace all": "markdownEditor.replaceAll",
  close: "common.close",
} as const;

/** Worded each time that the editor asks: a text stays open when its reader changes the language. */
const searchPhrases = (t: Translate): Record<string, string> =>
  Object.defineProperties(
    {},
    Object.fromEntries(
      Object.entries(SEARCH_PHRASES).map(([phrase, key]) => [
        phrase,
        { enumerable: true, get: () => t(key) },
      ]),
    ),
  );

/**
 * No keymap of its own, as listKeys binds Enter and Backspace.
 */
const { language: whole, support } = markdown({
  base: markdownLanguage,
  addKeymap: false,
  completeHTMLTags: false,
  extensions: boundedParagraphs,
});
/**
 * Shares the data facet of markdownLanguage, by which the library tells whether a place in the
 * text is Markdown.
 */
const quick = new Language(markdownLanguage.data, new QuickReuse(whole.parser), [], "markdown");
const body = new LanguageSupport(quick, support);
const withProperties = yamlFrontmatter({ content: body });
const hasProperties = (text: Text) => text.line(1).text.startsWith("---");

/** A note's properties may stand above its text. To look for them takes three times as long at every key. */
function language(text: string): Extension {
  // One for each call, so that every text switches by itself.
  const current = new Compartment();
  return [
    current.of(text.startsWith("---") ? withProperties : body),
    EditorState.transactionExtender.of(({ docChanged, startState, newDoc }) => {
      // Typing the third "-" of a first line "---" switches the language in the same transaction.
      // A change further down finds both sides equal and adds nothing.
      if (!docChanged || hasProperties(startState.doc) === hasProperties(newDoc)) return null;
      return { effects: current.reconfigure(hasProperties(newDoc) ? withProperties : body) };
    }),
  ];
}

/** Everything that a Markdown text is edited with; with a port also links between notes. */
export function markdownExtensions(
  text: string,
  label: string,
  t: Translate,
  links?: WikiLinkPort,
): Extension {
  // Among equals in precedence, the earlier extension goes first. Without a port the empty
  // override leaves no source of completions, rather than falling back to those of the language.
  return [
    history(),
    drawSelection(),
    dropCursor(),
    EditorView.lineWrapping,
    EditorView.contentAttributes.of(() => ({
      "aria-label": label,
      "aria-description": t("markdownEditor.tabHint"),
      spellcheck: "true",
    })),
    EditorState.phrases.of(searchPhrases(t)),
    language(text),
    listKeys,
    // Quotes and parentheses close by themselves in programs, not in prose.
    Prec.high(EditorState.languageData.of(() => [{ closeBrackets: { brackets: ["["] } }])),
    closeBrackets(),
    search({ top: true }),
    markdownStyle,
    taskBoxes,
    links ? [wikiLinkMarks, followLinks(links)] : [],
    autocompletion({ override: links ? [completeWikiNames(links)] : [], icons: false, interactionDelay: 0 }),
    keymap.of([
      ...closeBracketsKeymap,
      ...completionKeymap,
      ...searchKeymap,
      ...historyKeymap,
      ...defaultKeymap,
    ]),
  ];
}
