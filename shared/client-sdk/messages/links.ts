const NOT = String.raw`\s<>"\x00-\x1f，。；！？、）】》」”()`;
const IN_BRACKETS = String.raw`\([^${NOT}]*\)`;

/** A web address behind its scheme, as a regular expression: without what ends the sentence around it. */
export const LINK_REST = String.raw`(?:${IN_BRACKETS}|[^${NOT}])*(?:${IN_BRACKETS}|[^${NOT}.,;:!?'*_~\]])`;
