/*
 * Carries out a diary store request against the remote API. It makes a client for the endpoint,
 * picks the operation by the request's discriminant and hands the credential to the call. Save and
 * delete first turn their version into an entity tag, which travels apart from the content.
 */
import { createOperationClient } from "../controlPlane/client.ts";
import { todayDiaryOperations } from "../controlPlane/operations/todayDiary.ts";
import { strongVersion } from "../validation/entityTag.ts";
import type { TodayDiaryStoreRequest } from "./diary.ts";

interface DiaryEndpoint {
  readonly endpoint: string;
  readonly bearerCredential: string;
  readonly fetchImpl: typeof fetch;
}

/**
 * The same code as for a malformed store request, so callers have one failure to handle.
 */
const DIARY_VERSION_INVALID = "TODAY_DIARY_REQUEST_INVALID";

export async function requestTodayDiaryStore(
  workspaceId: string,
  { endpoint, bearerCredential, fetchImpl }: DiaryEndpoint,
  request: TodayDiaryStoreRequest,
): Promise<unknown> {
  const api = createOperationClient(todayDiaryOperations, {
    baseUrl: endpoint,
    surface: "desktop",
    fetch: fetchImpl,
  });
  // A new operation needs a case here; without one the function would resolve to undefined.
  switch (request.operation) {
    case "list":
      return api.listTodayDiaryV1(workspaceId, request.before, request.limit, bearerCredential);
    case "save": {
      const tag = strongVersion(request.version, DIARY_VERSION_INVALID);
      return api.saveTodayDiaryEntryV1(workspaceId, request.date, tag, request.content, bearerCredential);
    }
    case "delete": {
      const tag = strongVersion(request.version, DIARY_VERSION_INVALID);
      return api.deleteTodayDiaryEntryV1(workspaceId, request.date, tag, bearerCredential);
    }
  }
}
