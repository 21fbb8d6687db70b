/** What a port carries or takes. No types at all: anything. */
export type PortType =
  | "Data"
  | "dict"
  | "JSON"
  | "Table"
  | "DataFrame"
  | "Message"
  | "str"
  | "LanguageModel"
  | "BaseLanguageModel"
  | "Embeddings"
  | "EmbeddingModel"
  /** Tools that an agent or a model may call. */
  | "Tool";

const families = new Map<string, readonly string[]>([
  ["Data", ["dict", "JSON", "Table", "DataFrame"]],
  ["JSON", ["Data", "dict"]],
  ["Table", ["Data", "DataFrame"]],
  ["DataFrame", ["Data", "Table"]],
  ["Message", ["str", "Data"]],
  ["str", ["Message", "Data"]],
  ["LanguageModel", ["BaseLanguageModel"]],
  ["Embeddings", ["EmbeddingModel"]],
]);

const isInFamily = (type: string, other: string) =>
  type === other || (families.get(other)?.includes(type) ?? false);

export const portTypesCompatible = (outputs: readonly string[], inputs: readonly string[]): boolean =>
  outputs.length === 0 ||
  inputs.length === 0 ||
  outputs.some((output) => inputs.some((input) => isInFamily(input, output) || isInFamily(output, input)));
