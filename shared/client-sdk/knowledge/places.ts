import { decodeRouteSegment, parseRoute } from "../navigation/routes.ts";

/** The pages that stand side by side. */
export const KNOWLEDGE_TABS = ["search", "libraries", "personal", "collaborations", "reviews"] as const;
export type KnowledgeTab = (typeof KNOWLEDGE_TABS)[number];

/** What a route of the knowledge centre shows. `id` is a library's, a document's or a collaboration's. */
export type KnowledgePlace =
  | { readonly view: KnowledgeTab | "recycle-bin"; readonly id?: string | undefined }
  | { readonly view: "document"; readonly id: string; readonly isEditing: boolean }
  /** The rest of the route below the settings. */
  | { readonly view: "settings"; readonly path: readonly string[] };

export const knowledgeTabRoute = (view: KnowledgeTab | "recycle-bin"): string => `/knowledge/${view}`;

interface DocumentRouteOptions {
  /** Opens it at this passage, whose number counts in that version only. */
  readonly passage?: { readonly ordinal: number; readonly revision: number } | undefined;
  /** Opens an earlier version, without a passage. */
  readonly revision?: number | undefined;
  readonly edit?: boolean | undefined;
}

export function knowledgeDocumentRoute(
  id: string,
  { passage, revision, edit }: DocumentRouteOptions = {},
): string {
  const version = revision === undefined ? "" : `?revision=${revision}`;
  const query = passage ? `?passage=${passage.ordinal}&revision=${passage.revision}` : version;
  return `/knowledge/documents/${encodeURIComponent(id)}${edit ? "/edit" : ""}${query}`;
}

export function knowledgePlace(route: string): KnowledgePlace {
  const [root, ...segments] = parseRoute(route).pathname.split("/").filter(Boolean).map(decodeRouteSegment);
  if (root === "settings") return { view: "settings", path: segments.slice(1) };
  const [view, id, action] = segments;
  if (view === "documents" && id !== undefined) return { view: "document", id, isEditing: action === "edit" };
  if (view === "recycle-bin") return { view };
  return { view: KNOWLEDGE_TABS.find((tab) => tab === view) ?? "search", id };
}
