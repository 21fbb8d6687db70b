/*
 * Declares, as data, the requests for home folders. `list`, `grant` and `revoke` share one result
 * type, the connections as pages see them, while `inventory` returns what a scan found.
 */
import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import { oneOf, optional, request, requestGroup, unchecked } from "../ipc/contract.ts";
import {
  FOLDER_PURPOSES,
  HOME_FOLDER_KINDS,
  type HomeFolderInventory,
  type VisibleFolderConnection,
} from "./types.ts";

const expectedActorId = unchecked<string>("expectedActorId");
const kind = oneOf("kind", HOME_FOLDER_KINDS);

/**
 * `inventory` may go without a purpose: then no payload is sent and its handler is called with no
 * value for it.
 */
export const homeFoldersRequests = requestGroup("homeFolders", {
  consent: request(expectedActorId).returns<TodayFolderConsent>(),
  configure: request(unchecked<TodayFolderConsent>("value"), expectedActorId).returns<TodayFolderConsent>(),
  list: request().returns<readonly VisibleFolderConnection[]>(),
  grant: request(kind).returns<readonly VisibleFolderConnection[]>(),
  revoke: request(kind).returns<readonly VisibleFolderConnection[]>(),
  inventory: request(optional(oneOf("purpose", FOLDER_PURPOSES)))
    .optionalPayload()
    .returns<HomeFolderInventory>(),
});
