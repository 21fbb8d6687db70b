/**
 * The build packages stand-ins for the vendors' tools (`platform/connector-stand-ins/`). Their downloads come from
 * this computer; every other address passes.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { STAND_INS_VARIABLE, type LocalMcpProviderId } from "@corvane/client-sdk/connectors/managed.ts";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ManagedOptions } from "./options.ts";
import type { ManagedRelease } from "./release.ts";

export const STAND_IN_ORIGIN = "https://stand-ins.invalid";

/** Those whose tool is a stand-in although the service can really be reached, unless they are asked for. */
export function unofferedStandIns(release: ManagedRelease, environment: Environment): LocalMcpProviderId[] {
  if (environment[STAND_INS_VARIABLE] === "1") return [];
  const sources = {
    "feishu-cli": release.lark.repository,
    "wecom-mcp": release.wecom.registry,
    "zsxq-cli": release.zsxq.registry,
  } as const;
  return (Object.keys(sources) as (keyof typeof sources)[]).filter((id) =>
    sources[id].startsWith(STAND_IN_ORIGIN),
  );
}

export const standInPackageFile = (resources: string, url: string): string =>
  path.join(resources, "packages", new URL(url).pathname);

export const withStandInPackages =
  (resources: string, fetchImpl: ManagedOptions["fetchImpl"]): ManagedOptions["fetchImpl"] =>
  async (url, init) =>
    new URL(url).origin === STAND_IN_ORIGIN
      ? new Response(await readFile(standInPackageFile(resources, url)))
      : fetchImpl(url, init);
