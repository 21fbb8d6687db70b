import { gfm } from "micromark-extension-gfm";
import { ADDRESS_ENDS } from "../messages/links.ts";

type Syntax = ReturnType<typeof gfm>;
type Construct = Extract<NonNullable<Syntax["text"]>[string], { readonly tokenize: unknown }>;
type State = Parameters<Construct["tokenize"]>[1];

const ENDS = new RegExp(`[${ADDRESS_ENDS}]`);
const isEnd = (code: number | null) => code !== null && ENDS.test(String.fromCharCode(code));

/** Marks at an address's end, such as a full stop, belong to the text also before Chinese punctuation. */
const trailing = (construct: Construct): Construct => ({
  ...construct,
  tokenize(effects, ok, nok) {
    return construct.tokenize.call(this, effects, ok, (code) => (isEnd(code) ? ok(code) : nok(code)));
  },
});

/** A part of an address, which is over where it would take in such a sign. */
const ending = (construct: Construct): Construct => ({
  ...construct,
  tokenize(effects, ok, nok) {
    let [isEnded, isDone] = [false, false];
    const leave =
      (state: State): State =>
      (code) => {
        isDone = true;
        return state(code);
      };
    const parts: typeof effects = {
      ...effects,
      consume(code) {
        isEnded = isEnd(code);
        if (!isEnded) effects.consume(code);
      },
      check: (inner, found, missed) => effects.check(trailing(inner as Construct), found, missed),
    };
    const follow =
      (state: State): State =>
      (code) => {
        const next = state(code);
        if (isEnded) return ok(code);
        return next && !isDone ? follow(next) : next;
      };
    return follow(construct.tokenize.call(this, parts, leave(ok), leave(nok)));
  },
});

const address = (construct: Construct): Construct => ({
  ...construct,
  previous(code) {
    return isEnd(code) || construct.previous?.call(this, code) !== false;
  },
  tokenize(effects, ok, nok) {
    const context = isEnd(this.previous)
      ? (Object.create(this, { previous: { value: null } }) as typeof this)
      : this;
    const attempt: typeof effects.attempt = (inner, found, missed) =>
      effects.attempt(ending(inner as Construct), found, missed);
    return construct.tokenize.call(context, { ...effects, attempt }, ok, nok);
  },
});

const addresses = Object.entries(gfm().text ?? {}).flatMap(([code, constructs = []]) => {
  const found = [constructs].flat().filter(({ name = "" }) => /^(?:www|protocol)Autolink$/.test(name));
  return found.length > 0 ? [[code, found.map(address)] as const] : [];
});

/**
 * Goes with GitHub's Markdown wherever that is parsed: a bare web address ends at Chinese punctuation, too. It is
 * tried before the rule that it refines.
 */
export const webAddresses: Syntax = { text: Object.fromEntries(addresses) };
