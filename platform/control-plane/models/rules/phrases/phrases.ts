import { filePhrases } from "./filePhrases.ts";
import { homePhrases } from "./homePhrases.ts";
import { talkPhrases } from "./talkPhrases.ts";

/**
 * Maps phrases to requests. The first phrase that matches a whole message wins, so narrower ones come before
 * wider ones. `phrase.ts` documents the syntax.
 */
export const phrases = { ...talkPhrases, ...homePhrases, ...filePhrases };

export type Intent = keyof typeof phrases;
