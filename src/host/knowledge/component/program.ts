import { present } from "@corvane/client-sdk/validation/values.ts";
import type { Capture, CaptureOutput } from "../../../main/knowledge/capture/ports.ts";
import { HostThread } from "../../threads/hostThread.ts";
import type { ProgramOperations } from "./captureProgram.thread.ts";

export interface InstalledCaptureComponent {
  readonly node: string;
  readonly entry: string;
  readonly browser?: string;
}

/** The program is not the application's own, so it gets nothing of what stands in the host's environment. */
export const programEnvironment = ({ browser }: InstalledCaptureComponent): Record<string, string> => {
  const { PATH, TMPDIR, TEMP, SystemRoot } = process.env;
  return present({ PATH, TMPDIR, TEMP, SystemRoot, CVN_CAPTURE_BROWSER: browser }) as Record<string, string>;
};

/** Has the program capture a page. What it prints may be very long, so a thread reads it. */
export const captureProgram =
  (program: InstalledCaptureComponent): Capture =>
  async (url, signal, progress) => {
    const thread = new HostThread<ProgramOperations>("captureProgram", import.meta.url, (stage) =>
      progress(stage as string),
    );
    const stop = () => void thread.call("stop").catch(() => undefined);
    if (signal.aborted) throw new Error("sourceCancelled");
    signal.addEventListener("abort", stop);
    try {
      const about = await thread.call("run", program, url);
      const bytes = await thread.call("take");
      return { ...about, bytes } as CaptureOutput;
    } finally {
      signal.removeEventListener("abort", stop);
      thread.end();
    }
  };
