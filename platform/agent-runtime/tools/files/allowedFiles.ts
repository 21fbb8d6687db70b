import { createHash } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Session } from "../../sessions/session.ts";

/** A folder for what the whole conversation knows of its files, also when a sub-agent works. */
export const sharedFolder = ({ parent, outputFolder }: Session, name: string): string =>
  parent ? sharedFolder(parent, name) : path.join(outputFolder, name);

export const fileKey = (name: string): string => createHash("sha256").update(name).digest("hex");

/** Who has let a text be sent hasn't let it run. */
const allowedFolder = (session: Session, runs: boolean): string =>
  sharedFolder(session, runs ? "allowed-to-run" : "allowed");

/** The text with which the user has last let a step of this conversation use the file, or run it. */
export const allowedText = (session: Session, name: string, runs: boolean): Promise<string | undefined> =>
  readFile(path.join(allowedFolder(session, runs), fileKey(name)), "utf8").catch(() => undefined);

export async function keepAllowedText(
  session: Session,
  name: string,
  runs: boolean,
  text: string,
): Promise<void> {
  const folder = allowedFolder(session, runs);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(path.join(folder, fileKey(name)), text, { mode: 0o600 });
}
