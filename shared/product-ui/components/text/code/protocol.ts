/** A run of text and its colour, which is a CSS variable of `markdown.css`. */
export type Token = readonly [text: string, color: string | undefined];

/** One chunk of a code block. A block's chunks are requested in order: each starts where the last ended. */
export interface HighlightRequest {
  readonly id: number;
  readonly blockId: string;
  readonly index: number;
  readonly language: string;
  readonly code: string;
}

export type HighlightMessage = HighlightRequest | { readonly release: string };

export interface HighlightResponse {
  readonly id: number;
  /** By line; missing for a language that is not known. */
  readonly lines: readonly (readonly Token[])[] | undefined;
}
