/**
 * The build packages stand-ins for the vendors' tools (`platform/connector-stand-ins/`). These two functions
 * lead their downloads and authorisation pages to this computer, and let every other address pass.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { ManagedOptions } from "./options.ts";

export const STAND_IN_ORIGIN = "https://stand-ins.invalid";

export const standInPackageFile = (resources: string, url: string): string =>
  path.join(resources, "packages", new URL(url).pathname);

export const withStandInPackages =
  (resources: string, fetchImpl: ManagedOptions["fetchImpl"]): ManagedOptions["fetchImpl"] =>
  async (url, init) =>
    new URL(url).origin === STAND_IN_ORIGIN
      ? new Response(await readFile(standInPackageFile(resources, url)))
      : fetchImpl(url, init);

/** A stand-in prints an address in its vendor's form, whose code names the port of its own consent page. */
export function withStandInPage(url: string): string {
  const [, port, token] = /[?&]\w+=stand-in-(\d{1,5})-([0-9a-f]{16})(?:&|$)/.exec(url) ?? [];
  return port ? `http://127.0.0.1:${port}/${token}` : url;
}
