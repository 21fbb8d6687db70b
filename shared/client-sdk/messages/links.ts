import { NOT_IN_ADDRESS, SENTENCE_REST } from "../text/wordEdges.ts";

const IN_BRACKETS = String.raw`\([^${NOT_IN_ADDRESS}]*\)`;

/** A web address behind its scheme, as a regular expression: without what ends the sentence around it. */
export const LINK_REST = String.raw`(?:${IN_BRACKETS}|(?!${SENTENCE_REST})[^${NOT_IN_ADDRESS}])*(?:${IN_BRACKETS}|(?!${SENTENCE_REST})[^${NOT_IN_ADDRESS}.,;:!?'*_~\]])`;
