/** Chinese text has no blank between an address and what follows it. Part of a set of signs in a regular expression. */
export const ADDRESS_ENDS = String.raw`\u2014\u2018\u2019\u201C\u201D\u2026\u3001\u3002\u3008-\u3011\u3014-\u301B！（），：；？｜～`;

const NOT = String.raw`\s<>"\x00-\x1f${ADDRESS_ENDS}()`;
const IN_BRACKETS = String.raw`\([^${NOT}]*\)`;

/** A web address behind its scheme, as a regular expression: without what ends the sentence around it. */
export const LINK_REST = String.raw`(?:${IN_BRACKETS}|[^${NOT}])*(?:${IN_BRACKETS}|[^${NOT}.,;:!?'*_~\]])`;
