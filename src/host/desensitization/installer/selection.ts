import path from "node:path";
import { isRecord, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { withoutOrigin, type DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { isDependenciesVersion } from "./receipts.ts";
import { compactJson, requireValid, validateComponentRelease, type ComponentRelease } from "./records.ts";
import { isDigest } from "./storage.ts";

/** What has been downloaded to become active. */
export interface ComponentSelection {
  readonly engineId?: string;
  readonly dependencies?: { readonly release: ComponentRelease; readonly version?: string };
}

export const selectionPath = (home: string) => path.join(home, "selected-components.json");

export const writeSelection = (home: string, selection: ComponentSelection): Promise<void> =>
  writeFileAtomically(selectionPath(home), compactJson(selection));

export async function readSelection(
  home: string,
  policy: DesensitizationDownloadPolicy,
): Promise<ComponentSelection> {
  const text = await readTextIfPresent(selectionPath(home));
  if (text === undefined) return {};
  const content: unknown = JSON.parse(text);
  requireValid(isRecord(content));
  const { engineId, dependencies } = content;
  requireValid(engineId === undefined || isDigest(engineId));
  const engine = engineId === undefined ? {} : { engineId };
  if (dependencies === undefined) return engine;
  const release = validateComponentRelease(valueAt(dependencies, "release"), false, withoutOrigin(policy));
  const version = valueAt(dependencies, "version");
  requireValid(version === undefined || isDependenciesVersion(version));
  if (version === undefined) return { ...engine, dependencies: { release } };
  const isShort = version.split(".").length === 2;
  return { ...engine, dependencies: { release, version: isShort ? `${version}.0` : version } };
}
