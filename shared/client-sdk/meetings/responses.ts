import { readJsonResponse } from "../controlPlane/jsonResponse.ts";
import { isBoundedErrorCode, isUuidShaped, valueAt } from "../validation/values.ts";
import type { MeetingExportFile } from "./records.ts";

/** The answer's JSON. A failure's text holds the server's code, or else "MEETING_HTTP_" and the status. */
export async function meetingResponse(response: Response): Promise<unknown> {
  const answer = response.status === 204 ? undefined : await readJsonResponse(response);
  if (response.ok) {
    if (answer === undefined && response.status !== 204) throw new Error("MEETING_RESPONSE_INVALID");
    return answer;
  }
  const code = valueAt(answer, "code");
  throw new Error(isBoundedErrorCode(code) ? code : `MEETING_HTTP_${response.status}`);
}

/** Below the meetings' base path. */
export function meetingAudioPath(meetingId: string, range?: string | null): string {
  if (!isUuidShaped(meetingId) || (range && !/^bytes=(?:\d+-\d*|-\d+)$/.test(range)))
    throw new Error("MEETING_INPUT_INVALID");
  return `/${meetingId}/audio`;
}

const AUDIO_HEADERS = ["Content-Type", "Content-Length", "Content-Range", "Accept-Ranges"];

/** What of the server's response may reach a page. */
export function meetingAudioResponse(response: Response): Response {
  const { status, headers, body } = response;
  const passes = status === 200 || status === 206;
  if (!passes && status !== 416) throw new Error(`MEETING_HTTP_${status}`);
  const passed = AUDIO_HEADERS.flatMap((name) => {
    const value = headers.get(name);
    return value === null ? [] : [[name, value] as [string, string]];
  });
  return new Response(passes ? body : null, { status, headers: [...passed, ["Cache-Control", "no-store"]] });
}

const EXPORT_TYPES = [
  "application/pdf",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  "text/plain",
  "image/png",
];

/** An export's bytes with their type. */
export function meetingExportBlob({ mimeType, base64, text = "" }: MeetingExportFile): Blob {
  if (!EXPORT_TYPES.includes(mimeType)) throw new Error("MEETING_RESPONSE_INVALID");
  return new Blob([base64 === undefined ? text : Uint8Array.fromBase64(base64)], { type: mimeType });
}
