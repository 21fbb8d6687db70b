import { ostrelCliRelease } from "../../../main/shell/ostrelCliRelease.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";
import { createOstrelCliResolver } from "./commands.ts";
import { createOstrelCliInstaller } from "./install.ts";
import type { OstrelCliOptions } from "./layout.ts";
import { nodeTarget } from "./nodeRuntime.ts";

/** The office platform's command-line tool on this computer. */
export function createOstrelCli({ environment, platform, shell }: DesktopHost) {
  const options: OstrelCliOptions = {
    environment,
    platform,
    publishesToTerminals: shell.application.platform === platform,
    nodeTarget: nodeTarget(shell.application.platform, process.arch),
    release: ostrelCliRelease(environment),
  };
  return {
    resolveUsableOstrelCli: createOstrelCliResolver(options),
    installManagedOstrelCli: createOstrelCliInstaller(options),
  };
}
