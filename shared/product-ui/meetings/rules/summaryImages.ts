/*
 * Loads a summary's preview pictures as data URLs and lets calls with the same client and key
 * share one request.
 */
import type { MeetingClient } from "@corvane/client-sdk/meetings/client.ts";

const MAX_IMAGES = 3;
const BASE64 = /^[A-Za-z0-9+/=\r\n]+$/;

const running = new WeakMap<object, Map<string, Promise<readonly string[]>>>();

/** The minutes as pictures, the first page last, since a card stacks them. Calls share a load while it runs. */
export function loadSummaryImagePreviews(
  client: Pick<MeetingClient, "artifact">,
  meetingId: string,
  resultVersion: number,
  key: string,
): Promise<readonly string[]> {
  const loads = running.get(client) ?? new Map<string, Promise<readonly string[]>>();
  running.set(client, loads);
  const shared = loads.get(key);
  if (shared) return shared;
  const load = (async () => {
    const answer = await client.artifact(meetingId, resultVersion, "image-preview");
    if (answer.resultVersion !== resultVersion) throw new Error("MEETING_SUMMARY_VERSION_CONFLICT");
    // Unusable files are dropped before the cut, so they don't take one of the three places.
    return answer.files
      .flatMap(({ mimeType, base64 = "" }) =>
        mimeType === "image/png" && BASE64.test(base64) ? [`data:image/png;base64,${base64}`] : [],
      )
      .slice(0, MAX_IMAGES)
      .reverse();
  })().finally(() => loads.delete(key));
  // The `finally` above can't run before this line, since promise callbacks wait for the current
  // code to end. A settled load therefore leaves no entry, and the next call asks again, also
  // after a failure.
  loads.set(key, load);
  return load;
}
