/*
 * Turns off hardware acceleration on Windows when the only PCI display adapter is an Intel one
 * whose driver failed to load. The start step has the system's device utility list the failed
 * adapters and, if an Intel one is among them, all connected ones. A probe that fails or takes too
 * long leaves acceleration as it is.
 */
import path from "node:path";
import { recordDesktopProcessGone, recordDesktopWindowsGraphicsCompatibility } from "../diagnostics/log.ts";
import { executeFile } from "../processes/programs.ts";
import type { StartStep } from "../lifecycle/host.ts";

const DISPLAY_CLASS = "{4d36e968-e325-11ce-bfc1-08002be10318}";
const DRIVER_FAILED_TO_LOAD = 39;
const INTEL_ADAPTER = "PCI\\VEN_8086&DEV_";
const TIME_OUT_MS = 1000;

export type GraphicsCompatibility = "default" | "software-rendering" | "probe-failed";

type ReadDisplayDevices = (problemCode?: number) => Promise<string>;

async function readConnectedDisplayDevices(problemCode?: number): Promise<string> {
  const root = process.env.SystemRoot ?? process.env.WINDIR;
  // Without an absolute Windows folder there is no full path to the utility, so this throws, and
  // the caller turns it into "probe-failed".
  if (root === undefined || !path.win32.isAbsolute(root)) throw new Error("WINDOWS_SYSTEM_ROOT_UNAVAILABLE");
  const problem = problemCode === undefined ? [] : ["/problem", String(problemCode)];
  const { stdout } = await executeFile(
    path.win32.join(root, "System32", "pnputil.exe"),
    ["/enum-devices", "/connected", "/class", DISPLAY_CLASS, ...problem],
    { windowsHide: true, timeout: TIME_OUT_MS },
  );
  return stdout;
}

/** The ids look the same whatever language the utility speaks. */
function pciDeviceInstanceIds(output: string): string[] {
  // Upper case makes ids from the two listings comparable, and the set keeps an adapter that is
  // printed twice from counting as two.
  return [...new Set(Array.from(output.matchAll(/\bPCI\\\S+/gi), ([id]) => id.toUpperCase()))];
}

/**
 * Finds the machines whose only display adapter is an Intel one without a working driver: there
 * accelerated pages stay blank.
 */
export async function detectWindowsGraphicsCompatibility(
  readDisplayDevices: ReadDisplayDevices = readConnectedDisplayDevices,
): Promise<GraphicsCompatibility> {
  try {
    const failed = pciDeviceInstanceIds(await readDisplayDevices(DRIVER_FAILED_TO_LOAD));
    const failedIntel = failed.filter((id) => id.startsWith(INTEL_ADAPTER));
    if (failedIntel.length === 0) return "default";
    // A second PCI adapter of whatever maker gives "default", even if it has failed too. An id
    // such as ROOT\DISPLAY\0000 is not matched, so a virtual display does not count as a second
    // one.
    const [only, ...others] = pciDeviceInstanceIds(await readDisplayDevices());
    return only !== undefined && others.length === 0 && failedIntel.includes(only)
      ? "software-rendering"
      : "default";
  } catch {
    return "probe-failed";
  }
}

export const graphics: StartStep = {
  name: "graphics",
  async run({ shell: { application } }) {
    if (application.platform !== "win32") return;
    application.on("child-process-gone", (details) => {
      if (details.type === "GPU" && details.reason !== "clean-exit") {
        recordDesktopProcessGone("DESKTOP_GPU_PROCESS_GONE", details);
      }
    });
    // Start-up waits for this answer, with two listings of up to 1000 ms each at worst.
    const compatibility = await detectWindowsGraphicsCompatibility();
    if (compatibility === "software-rendering") application.disableHardwareAcceleration();
    void recordDesktopWindowsGraphicsCompatibility(compatibility);
  },
};
