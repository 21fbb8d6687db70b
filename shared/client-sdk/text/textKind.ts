/**
 * How a text is meant to be read. People type and paste literal texts, and files hold them: every sign, number and
 * line of these stays. Models write Markdown. A text that goes on elsewhere takes its kind along; a text without one
 * is literal.
 */
export type TextKind = (typeof TEXT_KINDS)[number];

export const TEXT_KINDS = ["literal", "markdown"] as const;

const MODEL_AUTHORS = new Set(["AGENT", "DIGITAL_EMPLOYEE"]);

/** Of a text that is known by who wrote it; without an author's type, a person did. */
const kindByAuthor = (type: string | undefined): TextKind =>
  MODEL_AUTHORS.has(type ?? "") ? "markdown" : "literal";

/** A forwarded message brings the kind that it had. */
export const messageTextKind = (message: {
  readonly senderType?: string | undefined;
  readonly textKind?: TextKind | undefined;
}): TextKind => message.textKind ?? kindByAuthor(message.senderType);

export const commentTextKind = ({ authorType }: { readonly authorType?: string | undefined }): TextKind =>
  kindByAuthor(authorType);
