import type { WorkspaceCaller } from "../module.ts";

/** What all notices of a document have in common. Whoever has the document open counts them as read. */
export const noticeOf = ({ workspaceId, locale }: WorkspaceCaller, { id }: { readonly id: string }) =>
  ({
    workspaceId,
    source: "KNOWLEDGE",
    fallbackLocale: locale,
    target: { type: "KNOWLEDGE_DOCUMENT", id },
    context: { workspaceId },
  }) as const;
