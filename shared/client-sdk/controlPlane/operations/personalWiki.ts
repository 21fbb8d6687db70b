import { z } from "zod/mini";
import {
  personalWikiPageUpdateSchema,
  type PersonalWikiPage,
  type PersonalWikiSnapshot,
} from "../../personalWiki/cloudPages.ts";
import { body, operation } from "../operation.ts";

const WIKI = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/personal-wiki";
const PAGE = `${WIKI}/pages/{pageId}` as const;
const page = ["tenantId", "workspaceId", "pageId"] as const;

/** The pages are the member's own, so viewers may change them too. */
export const personalWikiOperations = {
  /** All pages, or those that match the query. */
  getPersonalWikiSnapshotV1: operation(
    `GET ${WIKI}`,
    "tenantId",
    "workspaceId",
    "query",
  ).returns<PersonalWikiSnapshot>(),
  getPersonalWikiPageV1: operation(`GET ${PAGE}`, ...page).returns<PersonalWikiPage>(),
  updatePersonalWikiPageV1: operation(
    `PUT ${PAGE}`,
    ...page,
    body(z.lazy(() => personalWikiPageUpdateSchema)),
  )
    .role("VIEWER")
    .maxBody(8 * 1024 * 1024)
    .returns<PersonalWikiPage>(),
  deletePersonalWikiPageV1: operation(`DELETE ${PAGE}`, ...page).role("VIEWER"),
};
