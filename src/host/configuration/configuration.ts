/*
 * Settles which API and app addresses the desktop host uses. The first start step lays the values
 * of a packaged deployment file over the host's environment; the second works out the endpoints
 * from that environment, writes them back and provides them under a token. A separate function
 * picks the folder for workflow recordings.
 */
import path from "node:path";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { deploymentEnvironment, parseDesktopDeploymentConfig } from "../../main/shell/deploymentConfig.ts";
import {
  desktopApiUrl,
  desktopAppUrl,
  resolveDesktopApplicationEndpoints,
  type DesktopApplicationEndpoints,
} from "../../main/shell/endpoints.ts";
import { readTextIfPresent } from "../files/readText.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";

export const applicationEndpoints = serviceToken<DesktopApplicationEndpoints>(
  "DESKTOP_ENDPOINTS_UNAVAILABLE",
);

/** What an installer fixed for its deployment goes before whatever the process inherited. */
export async function applyPackagedDeploymentConfig(host: DesktopHost): Promise<void> {
  const { paths, platform } = host.shell.application;
  const text = await readTextIfPresent(path.join(paths.resources, "deployment.json"));
  if (text === undefined) return;
  // Parsing comes before the assignment, so a file that is refused leaves the environment
  // untouched.
  const config = parseDesktopDeploymentConfig(parseJson(text));
  const system = { platform, architecture: process.arch };
  Object.assign(host.environment, deploymentEnvironment(config, host.identity, system));
}

function resolveEndpoints(host: DesktopHost): void {
  const { environment, identity } = host;
  const endpoints = resolveDesktopApplicationEndpoints({
    apiUrl: desktopApiUrl(identity, environment),
    appUrl: desktopAppUrl(identity, environment),
  });
  // Written back so that code reading the variables sees the same resolved addresses as code using
  // the token. The API address goes under two names.
  environment.CORVANE_API_URL = endpoints.apiUrl;
  environment.CORVANE_ENDPOINT = endpoints.apiUrl;
  environment.CORVANE_APP_URL = endpoints.appUrl;
  host.provide(applicationEndpoints, endpoints);
}

/**
 * The order matters: run the other way round, the endpoints would be worked out without the
 * deployment's values.
 */
export const configuration: readonly StartStep[] = [
  { name: "deployment configuration", run: applyPackagedDeploymentConfig },
  { name: "endpoints", run: resolveEndpoints },
];

export function resolveWorkflowRecorderRoot(userDataRoot: string, configured: string | undefined): string {
  const root = configured?.trim();
  if (!root) return path.join(userDataRoot, "workflow-recordings");
  // A relative path would depend on the folder the process was started in, so it's refused, not
  // resolved.
  if (!path.isAbsolute(root)) throw new Error("WORKFLOW_RECORDER_STORAGE_PATH_INVALID");
  return path.resolve(root);
}
