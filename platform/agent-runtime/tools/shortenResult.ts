import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type { Session } from "../sessions/session.ts";

/** Of what a command prints, a search finds or a folder holds, so much is told. */
export const MAX_OUTPUT_LENGTH = 30_000;

type Saving = Pick<Session, "outputFolder" | "settings">;

/** Where the whole of a long result can be read and searched. Nothing in the cloud, whose tools can't reach this computer. */
export async function saveResult(
  { outputFolder, settings }: Saving,
  text: string,
): Promise<string | undefined> {
  if (settings.cloud) return undefined;
  const place = path.join(outputFolder, `${randomUUID()}.txt`);
  await mkdir(outputFolder, { recursive: true, mode: 0o700 });
  await writeFile(place, text, { mode: 0o600 });
  return place;
}

/** A result that is too long for the conversation lies in a file as a whole. */
export async function shortenResult(session: Saving, text: string, maximum: number): Promise<string> {
  if (text.length <= maximum) return text;
  const place = await saveResult(session, text);
  return shortenText(text, maximum, { locale: "en-US", place });
}
