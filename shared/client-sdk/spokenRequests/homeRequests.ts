import type { ParsedIntent } from "./phraseReader.ts";
import { present } from "../validation/values.ts";
import { namesDay, readWhen } from "./when.ts";

/** What the words mean that stood in the places of the home page's phrases. */

type Values = ParsedIntent["values"];

/** Without a time unless all that was said of it is understood. */
export function reminderIn({ values, loose }: Pick<ParsedIntent, "values" | "loose">) {
  const { text, sought, when = "" } = values;
  const title = text ?? sought;
  const { time, inMinutes, ...day } = readWhen(when);
  const isUnclear = time !== undefined && Object.keys(day).length === 0 && loose.some(namesDay);
  return { title, ...(!isUnclear && present({ time, inMinutes, ...day })) };
}

const MORNING = /早|morning|朝|조간|아침/i;

export function briefTimeIn({
  edition = "",
  when = "",
}: Values): { readonly edition: "morning" | "evening"; readonly time: string } | undefined {
  const { time } = readWhen(when);
  if (time === undefined) return undefined;
  const isMorning = MORNING.test(edition);
  const [hour = "", minute = ""] = time.split(":");
  const isOff = isMorning ? Number(hour) > 12 : Number(hour) > 0 && Number(hour) < 12;
  // "The evening brief at eight", and "the morning brief at six".
  const meant = isOff ? `${String((Number(hour) + 12) % 24).padStart(2, "0")}:${minute}` : time;
  return { edition: isMorning ? "morning" : "evening", time: meant };
}
