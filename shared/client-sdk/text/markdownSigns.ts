import type { Extension } from "micromark-extension-gfm";
import {
  signOf,
  standardConstruct,
  type Construct,
  type Context,
  type State,
  type Token,
} from "./markdownConstructs.ts";
import { markRole } from "./markdownMarks.ts";

const [ASTERISK, UNDERSCORE, TILDE, BACKSLASH, PLUS, DASH, COLON] = [42, 95, 126, 92, 43, 45, 58];
const EQUALS = 61;
const LINE_ENDS = [-5, -4, -3];
const TAB = -2;

/** Takes all marks in a row, and `settle` says what becomes of them: nothing leaves them to the next rule. */
const marks = (
  name: string,
  mark: number,
  settle: (token: Token, length: number, before: string, after: string) => boolean,
): Construct => ({
  name,
  tokenize(effects, ok, nok) {
    const { previous } = this;
    let length = 0;
    const follow: State = (code) => {
      if (code === mark) {
        length += 1;
        effects.consume(code);
        return follow;
      }
      const token = effects.exit("data");
      return settle(token, length, signOf(previous), signOf(code)) ? ok(code) : nok(code);
    };
    return (code) => {
      effects.enter("data");
      return follow(code);
    };
  },
});

const attention = standardConstruct("text", ASTERISK, "attention");

const asterisks: Construct = {
  ...marks("asterisks", ASTERISK, (token, length, before, after) => {
    const { opens, closes } = markRole("*".repeat(length), before, after);
    if (opens || closes) Object.assign(token, { type: "attentionSequence", _open: opens, _close: closes });
    return true;
  }),
  ...(attention.resolveAll && { resolveAll: attention.resolveAll }),
};

/** As in "__init__.py" and "^_^". */
const underscores = marks(
  "underscores",
  UNDERSCORE,
  (_token, length, before, after) => length > 1 || (before === after && /[\^.;>-]/.test(before)),
);

const tildes = marks("tildes", TILDE, (_token, length, before, after) => {
  if (before === "~") return false;
  const { opens, closes } = markRole("~".repeat(length), before, after);
  return !opens && !closes;
});

const PATH = /[^\s<>"|?*`~[\]()，。；：！？、（）【】「」『』《》“”‘’]/;
const ESCAPED = /[`*_~<>|#$\]]/;

/** What stands before the backslash in its line, unless other rules have read some of that. */
function lineBefore(context: Context): string | undefined {
  const { events } = context;
  const endsLine = (index: number) => {
    const token = events.at(index)?.[1];
    return !token || token.type === "lineEnding" || token.type === "linePrefix";
  };
  if (endsLine(-1)) return "";
  const [, token] = events.at(-1) ?? [];
  return token?.type === "data" && endsLine(-3) ? context.sliceSerialize(token) : undefined;
}

/** It is written before a mark to make that a sign. Elsewhere, as in a path or a formula, it is one itself. */
const backslash: Construct = {
  name: "backslash",
  tokenize(effects, ok, nok) {
    const isAfterDrive = this.previous === COLON;
    const isAfterSpace = !signOf(this.previous).trim();
    const before = lineBefore(this);
    const path: State = (code) => {
      if (PATH.test(signOf(code))) {
        effects.consume(code);
        return path;
      }
      effects.exit("data");
      return ok(code);
    };
    const formula: State = (code) => {
      if (signOf(code).trim()) return nok(code);
      effects.exit("data");
      return ok(code);
    };
    const follow: State = (code) => {
      const next = signOf(code);
      if (isAfterDrive || next === "\\") return path(code);
      if (next === "[") {
        effects.consume(code);
        return formula;
      }
      const isEscape =
        next === "" ||
        (ESCAPED.test(next) && !(next === "]" && isAfterSpace)) ||
        (before === "" && /[-+]/.test(next)) ||
        (/^\d+$/.test(before ?? "") && /[.)]/.test(next));
      if (isEscape) return nok(code);
      effects.exit("data");
      return ok(code);
    };
    return (code) => {
      effects.enter("data");
      effects.consume(code);
      return follow;
    };
  },
};

const lineEnding = standardConstruct("text", -4, "lineEnding");

/** As programs wrap long lines: the next word had no room. */
const WRAPPED_WIDTHS = { least: 60, most: 120 };

function isWrapped(lines: readonly string[], at: number, width: number): boolean {
  const [line = "", next = ""] = lines.slice(at, at + 2);
  const [word = ""] = /^\S+/.exec(next.trimStart()) ?? [];
  return (
    width >= WRAPPED_WIDTHS.least &&
    width <= WRAPPED_WIDTHS.most &&
    line.length + 1 + word.length > width &&
    !/[.:!?。：！？]["”*_]*$/.test(line.trimEnd()) &&
    /^[\p{L}\p{N}([`"“„]/u.test(word)
  );
}

/** `rewraps` joins the lines of paragraphs that a program has wrapped. */
const lineEnds = (rewraps: boolean) => {
  const ends = new WeakSet<Token>();
  const line: Construct = {
    name: "line",
    tokenize(effects, ok, nok) {
      const enter: typeof effects.enter = (type, fields) => {
        const token = effects.enter(type, fields);
        if (type === "lineEnding") ends.add(token);
        return token;
      };
      return lineEnding.tokenize.call(this, { ...effects, enter }, ok, nok);
    },
    resolveAll(events, context) {
      const [first, last] = [events[0]?.[1], events.at(-1)?.[1]];
      const lines =
        rewraps && first && last
          ? context.sliceSerialize({ start: first.start, end: last.end }).split(/\r\n?|\n/)
          : [];
      const width = lines.reduce((most, { length }) => Math.max(most, length), 0);
      let at = -1;
      const all = events.flatMap((event, index): typeof events => {
        const [step, token] = event;
        if (step === "exit" || token.type !== "lineEnding") return [event];
        at += 1;
        const previous = events[index - 1]?.[1].type ?? "";
        if (!ends.has(token) || previous.startsWith("hardBreak") || isWrapped(lines, at, width))
          return [event];
        const lineBreak: Token = {
          type: "hardBreakTrailing",
          start: { ...token.start },
          end: { ...token.start },
        };
        return [["enter", lineBreak, context], ["exit", lineBreak, context], event];
      });
      // The caller holds on to the array.
      for (const [index, event] of all.entries()) events[index] = event;
      return events;
    },
  };
  return Object.fromEntries(LINE_ENDS.map((code) => [code, line]));
};

/** The rule for lists, which is tried next, takes only the mark that its list has begun with. */
function beginNoList({ containerState }: Context): void {
  if (containerState) Object.assign(containerState, { type: "listUnordered", marker: ASTERISK });
}

const noMark: Construct = {
  name: "noMark",
  tokenize(_effects, _ok, nok) {
    return (code) => {
      beginNoList(this);
      return nok(code);
    };
  },
};

/** Reads on while `beginning` holds. */
const noItem = (name: string, whole: RegExp, beginning: RegExp): Construct => ({
  name,
  tokenize(effects, _ok, nok) {
    let start = "";
    const follow: State = (code) => {
      start += signOf(code) || " ";
      if (whole.test(start)) beginNoList(this);
      else if (code !== null && code >= TAB && beginning.test(start)) {
        effects.consume(code);
        return follow;
      }
      return nok(code);
    };
    return (code) => {
      effects.enter("data");
      return follow(code);
    };
  },
});

/**
 * Several numbers in a row are no items within each other, but a date, as in "2026. 12. 30." Nor does a list count with
 * "01."
 */
const date = noItem("date", /^(?:\d+\. +\d+\.|0\d+[.)])\s$/, /^\d+(?:[.)](?: +(?:\d+\.?)?)?)?$/);

const plusAmount = noItem("plusAmount", /^\+ +[\d\p{Sc}]$/u, /^\+ *$/);

/** For texts that weigh with "+ fast" and "- loud". */
export const plusSigns: Extension = { document: { [PLUS]: noMark } };
export const minusSigns: Extension = { document: { [DASH]: noMark } };

/** For texts that add and subtract line by line. */
export const minusAmounts: Extension = {
  document: { [DASH]: noItem("minusAmount", /^- +[\d\p{Sc}]$/u, /^- *$/) },
};

const underline = standardConstruct("flow", DASH, "setextUnderline");

/** Below several lines, or as "--" above a signature's name, it makes no heading. */
const headingLine: Construct = {
  ...underline,
  name: "headingLine",
  tokenize(effects, ok, nok) {
    const last = (type: Token["type"]) => this.events.findLast(([, token]) => token.type === type)?.[1];
    const settle: State = (code) => {
      const dashes = last("setextHeadingLineSequence");
      if (!dashes || dashes.end.offset - dashes.start.offset < 3) return nok(code);
      return dashes.start.line - (last("content")?.start.line ?? 0) > 1 ? nok(code) : ok(code);
    };
    return underline.tokenize.call(this, effects, settle, nok);
  },
};

const DIGITS = Array.from({ length: 10 }, (_, digit) => 48 + digit);
const dates = Object.fromEntries(DIGITS.map((code) => [code, date]));

/** "C:\_old" and "\\server\_sales", unless a program has escaped their signs. */
const networkPath: Construct = {
  name: "networkPath",
  tokenize(effects, ok, nok) {
    const isAfterDrive = this.previous === COLON;
    const isAfterSpace = !signOf(this.previous).trim();
    let path = "";
    const follow: State = (code) => {
      const sign = signOf(code);
      if (PATH.test(sign)) {
        path += sign;
        effects.consume(code);
        return follow;
      }
      effects.exit("data");
      const isPath = isAfterDrive ? /^\\[^\\]/ : /^\\\\[\p{L}\p{N}]/u;
      return isPath.test(path) && !path.includes("\\\\", 1) ? ok(code) : nok(code);
    };
    return (code) => {
      if (!isAfterDrive && !isAfterSpace) return nok(code);
      effects.enter("data");
      return follow(code);
    };
  },
};

/** Signs that are no marks, as in "120*80*60", stay in what people and programs write as Markdown. */
const markdownSigns = (rewraps: boolean): Extension => ({
  disable: { null: ["setextUnderline"] },
  document: { [PLUS]: plusAmount, ...dates },
  flow: { [DASH]: headingLine, [EQUALS]: headingLine },
  text: { [ASTERISK]: asterisks, [BACKSLASH]: networkPath, ...lineEnds(rewraps) },
});

/** Some programs wrap the lines of their files. */
export const fileSigns = markdownSigns(true);
/** What people type line by line. */
export const noteSigns = markdownSigns(false);

/** Line ends, signs and numbers of what models write stay as they are. */
export const signs: Extension = {
  disable: { null: ["setextUnderline"] },
  document: { [PLUS]: noMark, ...dates },
  text: {
    [ASTERISK]: asterisks,
    [UNDERSCORE]: underscores,
    [TILDE]: tildes,
    [BACKSLASH]: backslash,
    ...lineEnds(false),
  },
};
