/*
 * Derives the types of a parser rule from those of an extension, and finds micromark's own rules
 * by sign and name for reuse in others.
 */
import type { Extension } from "micromark-extension-gfm";
import { parse } from "micromark";

export type Construct = Extract<NonNullable<Extension["text"]>[string], { readonly tokenize: unknown }>;
export type Context = ThisParameterType<Construct["tokenize"]>;
export type State = Parameters<Construct["tokenize"]>[1];
export type Token = ReturnType<Parameters<Construct["tokenize"]>[0]["enter"]>;

const standard = parse().constructs;

/** One of the standard rules that are tried at a sign. */
export function standardConstruct(
  rules: "document" | "contentInitial" | "flow" | "text",
  code: number,
  name: string,
): Construct {
  // A sign may have one rule, several or none, so all three are made a flat list first.
  const found = [standard[rules][code] ?? []].flat().find((construct) => construct.name === name);
  if (!found) throw new Error(`Markdown has no rule for ${name}`);
  return found;
}

/**
 * Negative codes are micromark's line ends, tabs and the blanks that fill up a tab.
 */
export const signOf = (code: number | null) => (code === null || code < 0 ? "" : String.fromCharCode(code));
