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

/** What a flow asks of people is a model's text, or the flow's own Markdown. */
export const descriptionTextKind = (item: {
  readonly descriptionKind?: TextKind | undefined;
  readonly originType?: string | undefined;
}): TextKind => item.descriptionKind ?? (item.originType === "ORCHESTRATION_RUN" ? "markdown" : "literal");

export const commentTextKind = ({ authorType }: { readonly authorType?: string | undefined }): TextKind =>
  kindByAuthor(authorType);
