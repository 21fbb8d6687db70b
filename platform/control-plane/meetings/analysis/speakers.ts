import { wholeName } from "@corvane/client-sdk/text/wordEdges.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../../module.ts";

/** Keeps what the minutes call the speaker. */
export function nameSpeaker({ sql }: ControlPlane, meetingId: string, speakerId: string, name: string): void {
  sql.run`UPDATE meeting_utterances
    SET data = json_set(data, '$.speakerLabel', ${name},
      '$.firstLabel', ifnull(data ->> '$.firstLabel', data ->> '$.speakerLabel'))
    WHERE meeting_id = ${meetingId} AND data ->> '$.speakerId' = ${speakerId}`;
}

/**
 * The names that speakers have got since, by those that a model had made up for them, such as "Speaker 2". One that was said
 * in the meeting may be somebody else's, of whom they talked.
 */
function givenNames({ sql }: ControlPlane, meetingId: string): ReadonlyMap<string, string> {
  const rows = sql.all`SELECT DISTINCT data ->> '$.firstLabel' AS first, data ->> '$.speakerLabel' AS given
    FROM meeting_utterances AS named WHERE meeting_id = ${meetingId} AND first IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM meeting_utterances WHERE meeting_id = named.meeting_id AND instr(text, first))
    ORDER BY length(first) DESC`;
  return new Map(rows.map((row) => [String(row["first"]), String(row["given"])]));
}

/** Reads what was written of a meeting, with the names that its speakers have by now. */
export function readWithNames(plane: ControlPlane, meetingId: string, json: string): unknown {
  const names = givenNames(plane, meetingId);
  if (names.size === 0) return JSON.parse(json);
  const first = new RegExp([...names.keys()].map(wholeName).join("|"), "gu");
  return JSON.parse(json, (_key, value: unknown) =>
    isString(value) ? value.replace(first, (name) => names.get(name) ?? name) : value,
  );
}
