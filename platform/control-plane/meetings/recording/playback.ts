/*
 * Streams a meeting's sound as a WAV file, whole or in the byte range asked for, reading the
 * samples piece by piece while the response is consumed. The length is fixed from the samples
 * stored at the start, so sound added during playback is left out.
 */
import { parseByteRange } from "@corvane/client-sdk/files/attachmentResponses.ts";
import { MEETING_SAMPLE_RATE } from "@corvane/client-sdk/meetings/records.ts";
import { waveHeader } from "../../models/upstream/speech/waveHeader.ts";
import { ApiError, StreamedResponse, type ControlPlane } from "../../module.ts";
import { meetingSounds, soundOf, type StoredMeeting } from "../store.ts";

/** Four seconds. */
const PIECE_SAMPLES = 4 * MEETING_SAMPLE_RATE;

/** The recording as a WAV file, or the part of it that a player asks for. */
export function playMeeting(plane: ControlPlane, meeting: StoredMeeting, range: string): StreamedResponse {
  const { samples } = soundOf(plane, meeting);
  const header = waveHeader(samples * 2, MEETING_SAMPLE_RATE);
  const length = header.length + samples * 2;
  const asked = parseByteRange(range === "" ? undefined : range, length);
  if (asked && asked.start > asked.end) throw new ApiError(416, "MEETING_RANGE_INVALID");
  const { start, end } = asked ?? { start: 0, end: length - 1 };

  async function* content() {
    // The end is inclusive, hence the 1; subarray stops at the header's end by itself.
    if (start < header.length) yield header.subarray(start, end + 1);
    const sound = plane.service(meetingSounds).of(meeting.id);
    for (let at = Math.max(start, header.length); at <= end;) {
      const firstSample = Math.floor((at - header.length) / 2);
      const piece = await sound.read(firstSample, PIECE_SAMPLES);
      // Samples have two bytes, but a range may start between them. At byte 3 behind the header,
      // reading starts with sample 1, at byte 2, and one byte is skipped.
      const skipped = (at - header.length) % 2;
      const wanted = piece.subarray(skipped, skipped + end + 1 - at);
      // An empty piece would never advance the position, so the loop has to end here.
      if (wanted.length === 0) return;
      yield wanted;
      at += wanted.length;
    }
  }

  return new StreamedResponse(
    asked ? 206 : 200,
    {
      "Content-Type": "audio/wav",
      "Content-Length": String(end - start + 1),
      "Accept-Ranges": "bytes",
      ...(asked && { "Content-Range": `bytes ${start}-${end}/${length}` }),
    },
    content(),
  );
}
