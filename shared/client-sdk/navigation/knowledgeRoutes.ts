/*
 * Recognises the routes of knowledge pages, which may also lie under "/settings", and gives both
 * addresses of a document the same key: "/knowledge/documents/7" and
 * "/settings/knowledge/documents/7" both yield "7".
 */
import { isUnder, routePath } from "./routes.ts";

export function isKnowledgeCenterRoute(route: string): boolean {
  const path = routePath(route);
  return isUnder(path, "/knowledge") || isUnder(path, "/settings/knowledge");
}

/** Equal for all routes that show one knowledge document. */
export const knowledgeDocumentTabKey = (route: string): string | undefined =>
  /^(?:\/settings)?\/knowledge\/documents\/([^/]+)/.exec(routePath(route))?.[1];

export const knowledgeDocumentOpenKey = knowledgeDocumentTabKey;

export const isDocumentTabRoute = (route: string): boolean => knowledgeDocumentTabKey(route) !== undefined;
