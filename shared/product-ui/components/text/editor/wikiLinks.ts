import type { Completion, CompletionContext, CompletionSource } from "@codemirror/autocomplete";
import type { EditorState, Extension } from "@codemirror/state";
import { Decoration, EditorView, keymap, MatchDecorator } from "@codemirror/view";
import { wikiLinks } from "@corvane/client-sdk/personalWiki/links.ts";
import { markdownInlineLinkEnds } from "../inlineLinks.ts";
import { matchPlugin } from "./matchPlugin.ts";

export interface WikiName {
  readonly name: string;
  /** Shown below the name. */
  readonly folder: string;
  /** What the link is written with. */
  readonly target: string;
}

export interface WikiLinkPort {
  readonly findNames: (query: string) => Promise<readonly WikiName[]>;
  /** The target as it is written. */
  readonly onFollow: (target: string) => void;
}

const bracket = Decoration.mark({ class: "cm-wiki-mark" });
const link = Decoration.mark({ class: "cm-wiki-link" });

const matcher = new MatchDecorator({
  regexp: /\[\[.+\]\]/g,
  decorate(add, from, _to, [written]) {
    for (const { start, end } of wikiLinks(written)) {
      add(from + start, from + start + 2, bracket);
      add(from + start + 2, from + end - 2, link);
      add(from + end - 2, from + end, bracket);
    }
  },
});

export const wikiLinkMarks = matchPlugin(matcher);

/** Longer lines are no prose that a person follows links in. */
const MAX_LINE_LENGTH = 20_000;

/** The target of the link around a position, as it is written. */
export function linkAt(state: EditorState, position: number): string | undefined {
  const { from, text } = state.doc.lineAt(position);
  if (text.length > MAX_LINE_LENGTH) return undefined;
  const column = position - from;
  const isHit = (start: number, end: number) => start <= column && column <= end;
  for (const { start, end, target } of wikiLinks(text)) if (isHit(start, end)) return target;
  const ends = markdownInlineLinkEnds(text);
  for (let close = text.indexOf("]("); close >= 0; close = text.indexOf("](", close + 1)) {
    const end = Math.abs(ends[close] ?? 0);
    if (end === 0 || !isHit(Math.max(0, text.lastIndexOf("[", close)), end)) continue;
    const written = text.slice(close + 2, end - 1);
    return written.startsWith("<") ? written.slice(1, written.indexOf(">")) : written.split(/\s/, 1)[0];
  }
  return undefined;
}

/** Ctrl or Cmd with a click, or with Enter. */
export const followLinks = ({ onFollow }: WikiLinkPort): Extension => [
  EditorView.domEventHandlers({
    mousedown(event, view) {
      if (event.button !== 0 || !(event.ctrlKey || event.metaKey)) return false;
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY });
      const target = position === null ? undefined : linkAt(view.state, position);
      if (target === undefined) return false;
      event.preventDefault();
      onFollow(target);
      return true;
    },
  }),
  keymap.of([
    {
      key: "Mod-Enter",
      run({ state }) {
        const target = linkAt(state, state.selection.main.head);
        if (target !== undefined) onFollow(target);
        return target !== undefined;
      },
    },
  ]),
];

/** Some signs would end a link between double brackets too early. */
const writtenLink = (name: string, target: string): string =>
  /[[\]|#]/.test(target) ? `[${name.replace(/[\\[\]]/g, String.raw`\$&`)}](<${target}>)` : `[[${target}]]`;

/** After `[[`, also where a Chinese input method wrote it as 【【. */
export const completeWikiNames =
  ({ findNames }: WikiLinkPort): CompletionSource =>
  async (context: CompletionContext) => {
    const typed = context.matchBefore(/(?:\[\[|【【)[^[\]【】|#\n]*$/);
    if (!typed) return null;
    const names = await findNames(typed.text.slice(2));
    if (context.aborted) return null;
    const options = names.map(({ name, folder, target }): Completion => ({
      label: name,
      detail: folder,
      apply(view, _completion, _from, to) {
        const next = view.state.sliceDoc(to, to + 2);
        const closing = ["]]", "】】"].includes(next) ? 2 : 0;
        const insert = writtenLink(name, target);
        view.dispatch({
          changes: { from: typed.from, to: to + closing, insert },
          selection: { anchor: typed.from + insert.length },
          userEvent: "input.complete",
        });
      },
    }));
    // The wiki has matched the names already, by its own rules.
    return { from: typed.from + 2, options, filter: false };
  };
