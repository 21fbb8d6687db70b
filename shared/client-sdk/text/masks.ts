import type { gfm } from "micromark-extension-gfm";

type Syntax = ReturnType<typeof gfm>;
type Construct = Extract<NonNullable<Syntax["text"]>[string], { readonly tokenize: unknown }>;
type State = Parameters<Construct["tokenize"]>[1];

const ASTERISK = 42;
/** Nothing is emphasised with as many. */
const MIN_LENGTH = 4;

const mask: Construct = {
  name: "mask",
  tokenize(effects, ok, nok) {
    let length = 0;
    const follow: State = (code) => {
      if (code === ASTERISK) {
        length += 1;
        effects.consume(code);
        return follow;
      }
      if (length < MIN_LENGTH) return nok(code);
      effects.exit("data");
      return ok(code);
    };
    return (code) => {
      effects.enter("data");
      return follow(code);
    };
  },
};

/**
 * Goes with Markdown wherever that is parsed: in "138****5678 or 139****4321" the asterisks stand for digits. As
 * emphasis they would be gone, and leave other numbers.
 */
export const masks: Syntax = { text: { [ASTERISK]: mask } };
