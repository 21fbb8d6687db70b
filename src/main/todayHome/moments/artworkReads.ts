/*
 * Limits how many artwork reads run at once and lets a page cancel its own. A read is registered
 * first, its abort controller goes to the caller with the entry, and the place is freed only by
 * finish. Cancelling just aborts, so finish must follow every successful begin, also after an
 * abort or an error, or the place stays taken.
 */
import { isUuidV7 } from "@corvane/client-sdk/validation/values.ts";
import { sameWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { MomentWorkScope } from "./scope.ts";

const MAX_READS = 8;
const MAX_READS_OF_LOGIN = 4;

interface ArtworkReadEntry {
  readonly scope: MomentWorkScope;
  readonly requestId: string;
  readonly postId: string;
  readonly mediaId: string;
  readonly controller: AbortController;
}

/**
 * Lower case makes both spellings of a UUID one request. The login session in the key keeps a page
 * from cancelling another login's read.
 */
function readKey({ owner, loginSessionId }: MomentWorkScope, requestId: string): string {
  const { actorId, tenantId, workspaceId } = owner;
  return [actorId, tenantId, workspaceId, loginSessionId, requestId.toLowerCase()].join(":");
}

function checkIds(...ids: readonly string[]): void {
  if (!ids.every(isUuidV7)) throw new Error("TODAY_MOMENTS_ARTWORK_REQUEST_INVALID");
}

/** However many pages are open, the host holds only so many pictures at once. A page can cancel its reads. */
export class TodayMomentArtworkReads {
  readonly #entries = new Map<string, ArtworkReadEntry>();

  begin(scope: MomentWorkScope, postId: string, mediaId: string, requestId: string): ArtworkReadEntry {
    checkIds(requestId, postId, mediaId);
    const key = readKey(scope, requestId);
    const ofLogin = [...this.#entries.values()].filter((entry) => sameWorkbenchAccess(entry.scope, scope));
    // A login with four reads is refused even if the other four places are free. An id still in
    // use is refused too, as it would overwrite the running entry.
    if (this.#entries.has(key) || this.#entries.size >= MAX_READS || ofLogin.length >= MAX_READS_OF_LOGIN)
      throw Object.assign(new Error("TODAY_MOMENTS_ARTWORK_READ_BUSY"), { status: 429, retryable: true });
    const entry = { scope, requestId, postId, mediaId, controller: new AbortController() };
    this.#entries.set(key, entry);
    return entry;
  }

  cancel(scope: MomentWorkScope, requestId: string): void {
    checkIds(requestId);
    // An unknown or finished request is ignored.
    this.#entries.get(readKey(scope, requestId))?.controller.abort();
  }

  finish(entry: ArtworkReadEntry): void {
    const key = readKey(entry.scope, entry.requestId);
    // Compares the entry itself: a late second finish must not remove a newer read under the same
    // key.
    if (this.#entries.get(key) === entry) this.#entries.delete(key);
  }
}

/** Shared by all windows. */
export const todayMomentArtworkReads = new TodayMomentArtworkReads();
