import { filePhrases } from "./filePhrases.ts";
import { talkPhrases } from "./talkPhrases.ts";

/**
 * What people say, and what it asks for. The first phrase that fits a whole message counts, so narrower
 * ones stand before wider ones. `phrase.ts` tells how they are written.
 */
export const phrases = { ...talkPhrases, ...filePhrases };

export type Intent = keyof typeof phrases;
