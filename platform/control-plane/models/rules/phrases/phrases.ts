import { homePhrases } from "@corvane/client-sdk/spokenRequests/homePhrases.ts";
import { filePhrases } from "./filePhrases.ts";
import { talkPhrases } from "./talkPhrases.ts";

/** Maps phrases to requests, narrower ones before wider ones. */
export const phrases = { ...talkPhrases, ...homePhrases, ...filePhrases };

export type Intent = keyof typeof phrases;
