import { folderConsentSchema, type TodayFolderConsent } from "../../homeFolders/consent.ts";
import { body, operation } from "../operation.ts";

const CONSENT = "/v1/workspaces/{workspaceId}/product-settings/folder-consent";

export const homeFolderOperations = {
  getTodayFolderConsentV1: operation(`GET ${CONSENT}`, "workspaceId").returns<TodayFolderConsent>(),
  // The consent is the member's own, so viewers may change it too.
  updateTodayFolderConsentV1: operation(`PUT ${CONSENT}`, "workspaceId", body(folderConsentSchema))
    .role("VIEWER")
    .returns<TodayFolderConsent>(),
};
