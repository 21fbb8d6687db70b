/*
 * Worker that turns chunks of code into coloured tokens with Shiki. A request finds its grammar,
 * loads it on first use and continues from the state in which the block's previous chunk ended.
 * The state it ends in is kept for the next chunk until a release message drops the block's
 * states. Chunks of a block must therefore come in order, each after the answer to the last.
 */
import {
  createCssVariablesTheme,
  createHighlighterCoreSync,
  type GrammarState,
  type LanguageInput,
} from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import type { HighlightMessage, HighlightRequest, HighlightResponse } from "./protocol.ts";

/** By grammar name, followed by its aliases and file extensions. */
const GRAMMARS: Readonly<Record<string, LanguageInput>> = {
  "c h": () => import("shiki/langs/c.mjs"),
  "cpp c++ cc hpp": () => import("shiki/langs/cpp.mjs"),
  "csharp cs c#": () => import("shiki/langs/csharp.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  "diff patch": () => import("shiki/langs/diff.mjs"),
  "docker dockerfile": () => import("shiki/langs/docker.mjs"),
  "go golang": () => import("shiki/langs/go.mjs"),
  "html htm vue": () => import("shiki/langs/html.mjs"),
  "ini conf properties": () => import("shiki/langs/ini.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  "json jsonc jsonl": () => import("shiki/langs/json.mjs"),
  "kotlin kt": () => import("shiki/langs/kotlin.mjs"),
  "markdown md": () => import("shiki/langs/markdown.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  "powershell ps1 pwsh": () => import("shiki/langs/powershell.mjs"),
  "python py": () => import("shiki/langs/python.mjs"),
  "rust rs": () => import("shiki/langs/rust.mjs"),
  "shellscript sh bash zsh shell": () => import("shiki/langs/shellscript.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  "tsx jsx javascript js mjs cjs": () => import("shiki/langs/tsx.mjs"),
  "typescript ts mts": () => import("shiki/langs/typescript.mjs"),
  "xml svg": () => import("shiki/langs/xml.mjs"),
  "yaml yml": () => import("shiki/langs/yaml.mjs"),
};

/**
 * Longer lines are not tokenized, which keeps minified code from holding up the worker.
 */
const MAX_LINE_LENGTH = 2000;

/**
 * No grammar is loaded up front. With "forgiving", patterns that can't be turned into JavaScript
 * expressions are skipped instead of throwing.
 */
const highlighter = createHighlighterCoreSync({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  themes: [createCssVariablesTheme({ name: "product", variablePrefix: "--code-" })],
  langs: [],
});

/** By block: the grammar's state after each of its chunks. */
const states = new Map<string, (GrammarState | undefined)[]>();

async function highlight({
  blockId,
  index,
  language,
  code,
}: HighlightRequest): Promise<HighlightResponse["lines"]> {
  // Compares whole names, in lower case: "js" finds the entry that starts with "tsx", and that
  // first word is the name Shiki knows the grammar by. An unlisted language ends without lines.
  const [names, grammar] = Object.entries(GRAMMARS).find(([key]) => key.split(" ").includes(language)) ?? [];
  const lang = names?.split(" ")[0];
  if (!lang || !grammar) return undefined;
  const chunkStates = states.get(blockId) ?? [];
  states.set(blockId, chunkStates);
  if (!highlighter.getLoadedLanguages().includes(lang)) await highlighter.loadLanguage(grammar);
  // Undefined for chunk 0, which starts afresh. For later chunks it carries over what is still
  // open, such as a block comment begun in chunk 0 that ends in chunk 1.
  const previous = chunkStates[index - 1];
  const { tokens, grammarState } = highlighter.codeToTokens(code, {
    lang,
    theme: "product",
    tokenizeMaxLineLength: MAX_LINE_LENGTH,
    ...(previous && { grammarState: previous }),
  });
  chunkStates[index] = grammarState;
  // The default colour is left out, so that plain runs need no element of their own.
  return tokens.map((line) =>
    line.map(({ content, color }) => [content, color === "var(--code-foreground)" ? undefined : color]),
  );
}

// A failure is answered too, without lines. Otherwise the caller's promise would stay pending and
// its block would request nothing more.
addEventListener("message", ({ data }: MessageEvent<HighlightMessage>) => {
  if ("release" in data) return void states.delete(data.release);
  void highlight(data)
    .catch(() => undefined)
    .then((lines) => postMessage({ id: data.id, lines } satisfies HighlightResponse));
});
