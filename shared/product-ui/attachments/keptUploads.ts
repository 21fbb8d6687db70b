import { useEffect, useEffectEvent } from "react";
import { keepFiles, knownFiles, readKeptFiles, useKeptFiles } from "./keptFiles.ts";

/** The keys whose files are going up now. */
const running = new Set<string>();

interface KeptUploadsPort<Stored> {
  readonly upload: (file: File) => Promise<Stored>;
  /** Also after the screen is gone. */
  readonly onStored: (stored: Stored) => void;
  readonly onFailed: (file: File, error: unknown) => void;
  readonly onDone?: () => void;
}

async function uploadAll<Stored>(key: string, port: KeptUploadsPort<Stored>): Promise<void> {
  if (running.has(key)) return;
  running.add(key);
  for (let [file] = await readKeptFiles(key); file; [file] = knownFiles(key)) {
    const current = file;
    // Whoever gives up the draft drops its files.
    const isWanted = () => knownFiles(key).includes(current);
    await port.upload(current).then(
      (stored) => isWanted() && port.onStored(stored),
      (error: unknown) => isWanted() && port.onFailed(current, error),
    );
    void keepFiles(
      key,
      knownFiles(key).filter((each) => each !== current),
    );
  }
  running.delete(key);
  port.onDone?.();
}

/**
 * For drafts whose files go up as they are picked, so that sending doesn't wait for them. Those that a quit has
 * interrupted go up when the draft is opened again.
 */
export function useKeptUploads<Stored>(key: string, port: KeptUploadsPort<Stored>, enabled = true) {
  const uploading = useKeptFiles(key);
  const start = useEffectEvent(() => uploadAll(key, port));
  const isDue = enabled && uploading.length > 0;
  useEffect(() => {
    if (isDue) void start();
  }, [isDue]);
  return {
    uploading,
    add: async (picked: readonly File[]) => keepFiles(key, [...(await readKeptFiles(key)), ...picked]),
  };
}
