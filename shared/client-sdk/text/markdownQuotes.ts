import { signOf, standardConstruct, type Construct, type State } from "./markdownConstructs.ts";

const [GREATER, SPACE] = [62, 32];
const MAX_INDENT = 3;

/** "> 90 %: good" and "> 18 years", but neither "> 12:30 lunch" nor "> 5 people came." nor "> 5 May 2026". */
const LIMIT =
  /^(?!.*\p{L}.* (?:19|20)\d\d\b)\s?(?:=|(?!\d+[.)]\s)[-+−]?[\d\p{Sc}][^:=→]{0,24}(?:[:=→](?!\d)|\s[-–—]\s|(?<![.!?。！？])$))/u;
/** Nobody quotes in a list's item. */
const LIMIT_IN_ITEM = /^\s?(?:=|[-+−]?[\d\p{Sc}])/u;
const MAX_LIMIT_LENGTH = 30;
const isLineEnd = (code: number | null) => code === null || code < -2;

/** A quotation's next line. */
const GOES_ON = /^>\s?[^\d\s=]/;

const limit: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const isInItem = this.events.at(-1)?.[1].type === "listItemPrefix";
    let [line, next] = ["", ""];
    const settle = (isLimit: boolean): State => {
      effects.exit("data");
      return isLimit ? ok : nok;
    };
    const followNext: State = (code) => {
      if (isLineEnd(code) || next.length > 2) return settle(!GOES_ON.test(next))(code);
      next += signOf(code) || " ";
      effects.consume(code);
      return followNext;
    };
    const follow: State = (code) => {
      if (!isLineEnd(code) && line.length < MAX_LIMIT_LENGTH) {
        line += signOf(code) || " ";
        effects.consume(code);
        return follow;
      }
      if (isInItem) return settle(LIMIT_IN_ITEM.test(line))(code);
      if (!LIMIT.test(isLineEnd(code) ? line.trimEnd() : `${line}.`)) return settle(false)(code);
      if (!isLineEnd(code) || code === null) return settle(true)(code);
      effects.consume(code);
      return followNext;
    };
    return (code) => {
      effects.enter("data");
      effects.consume(code);
      return follow;
    };
  },
};

const blockQuote = standardConstruct("document", GREATER, "blockQuote");
const mark: Construct = { partial: true, tokenize: blockQuote.tokenize };

/** By what reads the text: the lines that follow a quotation without its mark. */
const linesBelow = new WeakMap<object, Set<number>>();

const quote: Construct = {
  ...blockQuote,
  name: "quote",
  tokenize(effects, ok, nok) {
    const begin = effects.attempt(mark, ok, nok);
    return (code) => (code === GREATER ? effects.check(limit, nok, begin)(code) : nok(code));
  },
  continuation: {
    tokenize(effects, ok, nok) {
      const { line } = this.now();
      const end: State = (code) => {
        const lines = linesBelow.get(this.parser) ?? new Set();
        linesBelow.set(this.parser, lines.add(line));
        return nok(code);
      };
      const goOn = effects.attempt(mark, ok, end);
      let indent = 0;
      const follow: State = (code) => {
        if (code === SPACE && indent < MAX_INDENT) {
          indent += 1;
          effects.consume(code);
          return follow;
        }
        effects.exit("linePrefix");
        return goOn(code);
      };
      return (code) => {
        if (code !== SPACE) return goOn(code);
        effects.enter("linePrefix");
        return follow(code);
      };
    },
  },
};

/** It ends the paragraph above it: an answer below a quoted mail is no part of that. */
const below: Construct = {
  name: "belowQuote",
  tokenize(_effects, ok, nok) {
    return (code) =>
      this.interrupt && linesBelow.get(this.parser)?.has(this.now().line) ? ok(code) : nok(code);
  },
};

export const quotes = { disable: { null: ["blockQuote"] }, document: { [GREATER]: quote } };
/** Not for files, where a program may have wrapped the lines of a quotation. */
export const linesBelowQuotes = { flow: { null: below } };
