import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type { Session } from "../sessions/session.ts";

/** Of what a command prints or a search finds, so much is told. */
export const MAX_OUTPUT_LENGTH = 30_000;

/** A result that is too long for the conversation lies in a file as a whole, where it can be read and searched. */
export async function shortenResult(
  { outputFolder, settings }: Pick<Session, "outputFolder" | "settings">,
  text: string,
  maximum: number,
): Promise<string> {
  if (text.length <= maximum) return text;
  // In the cloud, the agent's tools can't reach this computer.
  if (settings.cloud) return shortenText(text, maximum, { locale: "en-US" });
  const place = path.join(outputFolder, `${randomUUID()}.txt`);
  await mkdir(outputFolder, { recursive: true, mode: 0o700 });
  await writeFile(place, text, { mode: 0o600 });
  return shortenText(text, maximum, { locale: "en-US", place });
}
