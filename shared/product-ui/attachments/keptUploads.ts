import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { useEffect, useEffectEvent } from "react";
import { keepFiles, knownFiles, readKeptFiles, useKeptFiles } from "./keptFiles.ts";

/** Until files that met no connection are tried again. */
const UNREACHED_MS = 15_000;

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
    let isUnreached = false;
    await port.upload(current).then(
      (stored) => isWanted() && port.onStored(stored),
      (error: unknown) => {
        isUnreached = isNetworkConnectionFailure(error);
        if (!isUnreached && isWanted()) port.onFailed(current, error);
      },
    );
    if (isUnreached) return void running.delete(key);
    void keepFiles(
      key,
      knownFiles(key).filter((each) => each !== current),
    );
  }
  running.delete(key);
  port.onDone?.();
}

/**
 * For drafts whose files go up as they are picked, so that sending doesn't wait for them. Those that a quit or
 * a lost connection has kept back go up while the draft is open again.
 */
export function useKeptUploads<Stored>(key: string, port: KeptUploadsPort<Stored>, enabled = true) {
  const uploading = useKeptFiles(key);
  const start = useEffectEvent(() => uploadAll(key, port));
  const isDue = enabled && uploading.length > 0;
  useEffect(() => {
    if (!isDue) return;
    void start();
    const timer = setInterval(() => void start(), UNREACHED_MS);
    return () => clearInterval(timer);
  }, [isDue]);
  return {
    uploading,
    add: async (picked: readonly File[]) => keepFiles(key, [...(await readKeptFiles(key)), ...picked]),
  };
}
