import type { ListItem, Nodes, Root } from "mdast";
import type { Options } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm, type Extension } from "micromark-extension-gfm";
import { standardConstruct, type Construct } from "./markdownConstructs.ts";
import { linesBelowQuotes, quotes } from "./markdownQuotes.ts";
import { fileSigns, minusAmounts, minusSigns, noteSigns, plusSigns, signs } from "./markdownSigns.ts";
import { drawSmallSigns } from "./smallSigns.ts";
import { drawSpacedLinks } from "./spacedLinks.ts";
import { webAddresses } from "./webAddresses.ts";

/**
 * "answer" is what models write: line ends, numbers and most signs stand for themselves. "file" is an ".md" file, whose
 * lines a program may have wrapped. "note" is one that people type here, line by line.
 */
export type MarkdownKind = "answer" | "file" | "note";

type MdastExtension = Exclude<NonNullable<Options["mdastExtensions"]>[number], readonly unknown[]>;

interface MarkdownSyntax {
  readonly extensions: Extension[];
  readonly mdastExtensions: NonNullable<Options["mdastExtensions"]>;
}

const writtenNumbers = new WeakMap<ListItem, number>();

function keepNumbers(node: Nodes): void {
  if (!("children" in node)) return;
  node.children.forEach(keepNumbers);
  if (node.type !== "list" || !node.ordered) return;
  const numbers = node.children.map((item) => writtenNumbers.get(item) ?? 1);
  if (numbers.every((number) => number === 1)) return;
  node.children.forEach((item, index) => {
    const number = numbers[index] ?? 1;
    const followed = numbers[index - 1];
    const properties = { hProperties: { value: String(number) } };
    if (followed !== undefined && number !== followed + 1) item.data = { ...item.data, ...properties };
  });
}

/** The number of an item that doesn't go on from the one before it. */
export function ownNumber({ data }: ListItem): number | undefined {
  const value = (data as { hProperties?: { value?: string } } | undefined)?.hProperties?.value;
  return value === undefined ? undefined : Number(value);
}

/** Lists keep their numbers, except those that number every item "1.". */
const listNumbers: MdastExtension = {
  enter: {
    listItemPrefix(token) {
      const item = this.stack.at(-1);
      if (item?.type === "listItem")
        writtenNumbers.set(item, Number.parseInt(this.sliceSerialize(token), 10));
    },
  },
  transforms: [(root: Root) => keepNumbers(root)],
};

const BRACKET = 91;
const identifierOf = (label: string) => label.replace(/\s+/g, " ").trim().toLowerCase().toUpperCase();
const LABEL = /\[((?:\\.|[^\\[\]]){1,999})\](?!:)/g;

/** Without them, "[Note]: save first" would be missing where no link is called "Note". */
function usedDefinitions(text: string): Extension {
  const used = new Set(Array.from(text.matchAll(LABEL), ([, label = ""]) => identifierOf(label)));
  const onlyUsed = (construct: Construct, prefix: string): Construct => ({
    ...construct,
    name: "usedDefinition",
    tokenize(effects, ok, nok) {
      const parser = this.parser as typeof this.parser & { gfmFootnotes?: string[] };
      return construct.tokenize.call(
        this,
        effects,
        (code) => {
          const defined = (prefix ? parser.gfmFootnotes : parser.defined) ?? [];
          if (used.has(prefix + (defined.at(-1) ?? ""))) return ok(code);
          defined.pop();
          return nok(code);
        },
        nok,
      );
    },
  });
  const footnote = [gfm().document?.[BRACKET] ?? []].flat()[0];
  return {
    disable: { null: ["definition", "gfmFootnoteDefinition"] },
    contentInitial: { [BRACKET]: onlyUsed(standardConstruct("contentInitial", BRACKET, "definition"), "") },
    ...(footnote && { document: { [BRACKET]: onlyUsed(footnote, "^") } }),
  };
}

const mdastExtensions = [gfmFromMarkdown(), listNumbers, { transforms: [drawSmallSigns] }];
const answerExtensions = [...mdastExtensions, { transforms: [drawSpacedLinks] }];
const common = [gfm({ singleTilde: false }), webAddresses, quotes];

/** Putting them together takes longer than parsing a sentence. */
const EXTENSIONS = {
  answer: [...common, linesBelowQuotes, signs],
  file: [...common, fileSigns],
  note: [...common, linesBelowQuotes, noteSigns],
} as const satisfies Record<MarkdownKind, Extension[]>;

/** As in "+ fast" above "- loud". */
const PROS_AND_CONS = /^(?:\+ .*\n- |- .*\n\+ )/m;
const withoutProsAndCons = (text: string) =>
  text.replace(/(?:^[-+] .*(?:\n|$))+/gm, (lines) => (PROS_AND_CONS.test(lines) ? "" : lines));
/** As in "100, + 20, = 120", line by line. */
const SUM = /^(?:\+ +|= *)[\d\p{Sc}]/mu;

/**
 * The rules by which every parser reads a text, whatever becomes of it. Whoever decides on it sees all of what only
 * looks like a link, which may be a sentence.
 */
export function markdownSyntax(text: string, kind: MarkdownKind, isDecided = false): MarkdownSyntax {
  const extensions: Extension[] = [...EXTENSIONS[kind]];
  if (SUM.test(text)) extensions.push(minusAmounts);
  if (PROS_AND_CONS.test(text)) {
    extensions.push(plusSigns);
    // Other lists in the text keep their bullets.
    if (!/^ *- /m.test(withoutProsAndCons(text))) extensions.push(minusSigns);
  }
  if (kind === "answer" && text.includes("]:")) extensions.push(usedDefinitions(text));
  return {
    extensions,
    mdastExtensions: kind === "answer" && !isDecided ? answerExtensions : mdastExtensions,
  };
}
