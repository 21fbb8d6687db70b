import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";

/** A package registry with one package: the platform's command-line tool, as the build has packed it. */

export const CLI_PACKAGE = "ostrel-work-cli";

export interface CliRelease {
  readonly version: string;
  /** SHA-512 in the form that package managers use. */
  readonly integrity: string;
}

export const cliArchive = (folder: string): string => path.join(folder, `${CLI_PACKAGE}.tgz`);
export const cliReleaseFile = (folder: string): string => path.join(folder, "release.json");

/** `registry` is its own address, without a slash at the end. */
export async function respondAsRegistry(
  folder: string,
  registry: string,
  request: Pick<IncomingMessage, "url">,
  response: ServerResponse,
): Promise<void> {
  const archive = `${registry}/${CLI_PACKAGE}/-/${CLI_PACKAGE}.tgz`;
  const address = new URL(request.url ?? "/", registry).href;
  if (address === archive) {
    const bytes = await readFile(cliArchive(folder));
    return void response.writeHead(200, { "Content-Type": "application/octet-stream" }).end(bytes);
  }
  if (address !== `${registry}/${CLI_PACKAGE}`) return void response.writeHead(404).end("{}");
  const { version, integrity } = JSON.parse(await readFile(cliReleaseFile(folder), "utf8")) as CliRelease;
  const release = {
    name: CLI_PACKAGE,
    version,
    bin: { [CLI_PACKAGE]: "dist/index.js" },
    dist: { tarball: archive, integrity },
  };
  response.writeHead(200, { "Content-Type": "application/json" }).end(
    JSON.stringify({
      name: CLI_PACKAGE,
      "dist-tags": { latest: version },
      versions: { [version]: release },
    }),
  );
}
