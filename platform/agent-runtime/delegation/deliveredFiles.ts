import type { Turn } from "../sessions/turn.ts";

/**
 * What a run elsewhere has made, by the paths of its copies in the conversation's folder on this computer: its answer only
 * links to them, which no agent here can open. The result counts without them, too.
 */
export async function noteOnCopies(
  turn: Turn,
  files: readonly string[],
  signal: AbortSignal,
): Promise<string | undefined> {
  if (files.length === 0) return undefined;
  const { Sandbox } = turn.session.settings.cloud ? await import("../cloud/sandbox.ts") : {};
  const places = Sandbox
    ? await Sandbox.of(turn)
        .bring(files)
        .catch(() => [])
    : files;
  signal.throwIfAborted();
  if (places.length === 0) return undefined;
  return `Copies of its files lie in the working folder: ${JSON.stringify(places)}. The user gets the files by themselves, so answers needn't name these paths.`;
}
