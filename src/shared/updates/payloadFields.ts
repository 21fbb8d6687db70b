/*
 * Reads the release channel from a payload. Its list repeats `updateChannels` in types.ts, so a
 * new channel belongs in both.
 */
import { choiceReader } from "../ipc/payload.ts";

export const readReleaseChannel = choiceReader("channel", ["stable", "beta"]);
