import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";

export const SourceFile = ({ source }: { readonly source: KnowledgeSource }) => source.displayName;
