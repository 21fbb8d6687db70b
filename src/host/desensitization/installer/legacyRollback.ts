/*
 * Brings a combination recorded in a legacy home into the present one without using the network.
 * It first picks the receipt, then finds out for each component whether it is already here or
 * whole in the legacy home, and gives up before copying if one is neither. The missing ones are
 * then copied into a temporary directory, verified and moved into place. The receipt is returned
 * and not recorded, so the caller decides when the combination becomes active; #migrate runs a
 * self-test in between.
 */
import path from "node:path";
import type { DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { withoutOrigin } from "./downloadPolicy.ts";
import { copyVerifiedComponent, getInventory, verifyDirectory } from "./inventories.ts";
import { isInstalled, replaceDirectory, requireDiskSpace } from "./placement.ts";
import { assertInventoryBudget } from "./plan.ts";
import {
  installedId,
  readInstallationReceipt,
  storageIdentity,
  writeResources,
  type InstallationReceipt,
} from "./receipts.ts";
import {
  requireValid,
  validateBundledEngine,
  validateComponentRelease,
  type ComponentInventory,
} from "./records.ts";
import {
  claimComponentPath,
  componentNames,
  componentPath,
  defaultComponentLayout,
  type ComponentLayout,
  type ComponentName,
} from "./storage.ts";

export interface LegacyRollbackOptions {
  readonly home: string;
  readonly legacyHome: string;
  /**
   * Staged copies and replaced directories pass through it; removing it is left to the caller.
   */
  readonly temporary: string;
  /** Of what is being installed; a rollback to the same would be none. */
  readonly candidateIdentity?: string;
  readonly signal?: AbortSignal;
  readonly policy: DesensitizationDownloadPolicy;
  readonly layout?: ComponentLayout;
}

/**
 * Whole in the legacy home, but not yet in the present one.
 */
interface LegacyComponent {
  readonly name: ComponentName;
  readonly id: string;
  readonly inventory: ComponentInventory;
}

/**
 * Undefined means that the list can't be had without a download; other failures are thrown.
 */
async function readInventory(
  { release, engine }: InstallationReceipt,
  name: ComponentName,
  { home, legacyHome, policy, signal }: LegacyRollbackOptions,
): Promise<ComponentInventory | undefined> {
  // An engine that came as a package has its inventory in the receipt, so no cache is asked and
  // the release's engine entry is passed over.
  if (name === "engine" && engine) return engine.inventory;
  const component = release.components[name];
  requireValid(component !== undefined);
  try {
    return await getInventory(component, { home, legacyHome, policy, signal, offline: true });
  } catch (failure) {
    // Only this message counts as "not available". A list that fails validation is a real failure
    // and must not pass for a missing one.
    if ((failure as Error).message === "DESENSITIZATION_ENGINE_UPDATE_REQUIRED") return undefined;
    throw failure;
  }
}

/** Nothing when a component is neither here nor whole in the legacy home. */
async function findMissing(
  receipt: InstallationReceipt,
  options: LegacyRollbackOptions,
  layout: ComponentLayout,
): Promise<LegacyComponent[] | undefined> {
  const { home, legacyHome, temporary, signal } = options;
  const missing: LegacyComponent[] = [];
  for (const name of componentNames) {
    const id = installedId(receipt, name);
    requireValid(id !== undefined);
    const inventory = await readInventory(receipt, name, options);
    if (!inventory) return undefined;
    assertInventoryBudget(componentPath(home, name, id, layout), inventory);
    // The staging path has to fit as well as the final one. Its number is the index the component
    // gets in the list: with one already missing, the next is checked as m1 and later staged as
    // m1. Components already installed take no number.
    assertInventoryBudget(path.join(temporary, `m${missing.length}`), inventory);
    if (await isInstalled(home, name, id, inventory, layout, { signal })) continue;
    const legacy = componentPath(legacyHome, name, id, "legacy");
    // One component that isn't whole ends the search, because the receipt describes the
    // combination as a unit.
    if (!(await verifyDirectory(legacy, inventory, { signal }))) return undefined;
    missing.push({ name, id, inventory });
  }
  return missing;
}

/** Copies the legacy home's last usable combination, and gives its receipt; activates nothing. */
export async function preserveLegacyRollback(
  options: LegacyRollbackOptions,
): Promise<InstallationReceipt | undefined> {
  const { home, legacyHome, temporary, candidateIdentity, signal, layout = defaultComponentLayout } = options;
  const active = await readInstallationReceipt(legacyHome);
  if (!active) return undefined;
  // When the legacy home already runs what is being installed, its previous.json is the one to
  // keep. A caller without a candidate, such as #migrate, gets the active receipt.
  const isCandidate = active.identity === candidateIdentity;
  const receipt = isCandidate ? await readInstallationReceipt(legacyHome, "previous.json") : active;
  if (!receipt) return undefined;
  // It may have come from an origin that has changed since.
  const policy = withoutOrigin(options.policy);
  validateComponentRelease(receipt.release, false, policy);
  if (receipt.engine) validateBundledEngine(receipt.engine, receipt.release.target);

  const missing = await findMissing(receipt, { ...options, policy }, layout);
  if (!missing) return undefined;
  // Only what has to be copied counts: two missing files of 10 and 20 bytes ask for 30, to which
  // requireDiskSpace adds its reserve.
  const sizes = missing.flatMap(({ inventory }) => Object.values(inventory).map(({ bytes }) => bytes));
  await requireDiskSpace(
    home,
    sizes.reduce((sum, bytes) => sum + bytes, 0),
  );
  for (const [index, { name, id, inventory }] of missing.entries()) {
    const target = await claimComponentPath(home, name, id, layout);
    const staged = path.join(temporary, `m${index}`);
    // Verified while still in the temporary directory, so that what stands at the target is
    // replaced only by a whole copy.
    await copyVerifiedComponent(componentPath(legacyHome, name, id, "legacy"), staged, inventory, signal);
    await replaceDirectory(staged, target, temporary);
  }
  await writeResources(home, receipt.release, receipt.engine, layout);
  // The storage in the legacy receipt belongs to the legacy home, so it is worked out anew for
  // this home and layout.
  return { ...receipt, storage: storageIdentity(home, layout) };
}
