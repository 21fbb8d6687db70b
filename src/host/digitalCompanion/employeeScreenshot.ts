import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

export interface ScreenFacilities {
  readonly platform: NodeJS.Platform;
  /** Whether the system already lets this application see the screen. Never asks the user. */
  readonly isPermitted: () => Promise<boolean>;
  /** The main display in its real pixels, as PNG. */
  readonly capture: () => Promise<Uint8Array>;
}

const PERMISSION_SCRIPT = `ObjC.import("CoreGraphics"); $.CGPreflightScreenCaptureAccess()`;

const systemScreen: ScreenFacilities = {
  platform: process.platform,
  async isPermitted() {
    const { stdout } = await run("/usr/bin/osascript", ["-l", "JavaScript", "-e", PERMISSION_SCRIPT]);
    return stdout.trim() === "true";
  },
  async capture() {
    const folder = await mkdtemp(path.join(tmpdir(), "corvane-screen-"));
    try {
      const file = path.join(folder, "screen.png");
      await run("/usr/sbin/screencapture", ["-x", "-m", "-t", "png", file]);
      return await readFile(file);
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  },
};

/** On Linux and Windows there is no permission that the user could have given or refused. */
export const canCaptureScreen = ({ platform }: Pick<ScreenFacilities, "platform"> = systemScreen): boolean =>
  platform === "darwin";

/** A still picture of the main display, for a digital employee that works for the user. */
export async function captureEmployeeScreenshot(
  screen: ScreenFacilities = systemScreen,
): Promise<{ readonly png: string }> {
  if (!canCaptureScreen(screen)) throw new Error("EMPLOYEE_SCREEN_UNAVAILABLE");
  if (!(await screen.isPermitted())) throw new Error("EMPLOYEE_SCREEN_PERMISSION_REQUIRED");
  const picture = await screen.capture();
  if (picture.length === 0) throw new Error("EMPLOYEE_SCREEN_UNAVAILABLE");
  return { png: Buffer.from(picture).toString("base64") };
}
