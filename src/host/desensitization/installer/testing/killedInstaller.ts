/*
 * Runs an installer as a process of its own that can die by SIGKILL, which cannot be caught, so no
 * finally block runs and the home stays as it was at that moment.
 */
import type { InstallerOptions } from "../context.ts";
import { DesensitizationDiagnostic } from "../diagnostic.ts";
import { DesensitizationInstaller } from "../installer.ts";

/** Updates all components, and is killed when the given phase starts. */
const [phase, options = ""] = process.argv.slice(2);
DesensitizationDiagnostic.prototype.stage = (name) => {
  if (name === phase) process.kill(process.pid, "SIGKILL");
};
const installer = new DesensitizationInstaller(JSON.parse(options) as InstallerOptions);
await Promise.all([installer.updateComponent("dependencies"), installer.updateComponent("engine")]);
