/*
 * Works out which components of a release can stay and where the others come from. All inventories
 * are read and checked first, then each installed directory is compared with its list, and for one
 * that fails a source is chosen: the legacy directory, an archive already here, or a download.
 * Nothing is put in place at this stage; the result tells later steps what to do. The Transaction
 * supplies the homes, the signal, the progress callback and the diagnostic throughout.
 */
import path from "node:path";
import { directoryProblem, getInventory, verifyDirectory, type DirectoryProblem } from "./inventories.ts";
import { inPhase } from "./diagnostic.ts";
import { archivePath, reuseArchive } from "./downloads.ts";
import { isInstalled } from "./placement.ts";
import type { InstallationReceipt } from "./receipts.ts";
import {
  ENGINE_ENTRY_FILES,
  requireValid,
  type ComponentInventory,
  type ReleaseComponent,
} from "./records.ts";
import {
  assertWindowsPathBudget,
  componentNames,
  componentPath,
  componentPathMatches,
  dependencyNames,
  statusIfPresent,
  type ComponentName,
} from "./storage.ts";
import type { Transaction } from "./transaction.ts";

export interface PlannedComponent {
  readonly name: ComponentName;
  readonly component: ReleaseComponent;
  readonly inventory: ComponentInventory;
}

/** A component that has to be put in its place, from the first of these that there is, or a download. */
export interface PendingComponent extends PlannedComponent {
  /**
   * At most one of this and the archive is set; with neither, the component has to be downloaded.
   */
  readonly legacyDirectory?: string | undefined;
  readonly archive?: string | undefined;
}

/** Whether the system's tar can't be given the path. */
export function needsArchiveStaging(home: string, archive: string): boolean {
  try {
    // The throw of the assertion is the answer here, so it goes no further.
    assertWindowsPathBudget(home, [archive]);
    return false;
  } catch {
    return true;
  }
}

export const assertInventoryBudget = (root: string, inventory: ComponentInventory): void =>
  assertWindowsPathBudget(root, Object.keys(inventory));

async function readInventories(transaction: Transaction): Promise<PlannedComponent[]> {
  const { home, layout, release, temporary, engine, dependenciesOnly, diagnostic } = transaction;
  // With an engine package, or when only dependencies are wanted, the release's engine isn't
  // planned; checkEngine looks at the package instead.
  const names = engine || dependenciesOnly ? dependencyNames : componentNames;
  const planned: PlannedComponent[] = [];
  for (const name of names) {
    const component = release.components[name];
    requireValid(component !== undefined);
    const inventory = await inPhase(diagnostic, `inventory.${name}`, () =>
      getInventory(component, transaction),
    );
    // A list can have the right digest and still lack what its role demands: python must contain
    // the file named by release.python, and the engine its entry files. For other names the empty
    // list passes.
    const required = name === "python" ? [release.python] : name === "engine" ? ENGINE_ENTRY_FILES : [];
    requireValid(required.every((file) => Object.hasOwn(inventory, file)));
    assertInventoryBudget(componentPath(home, name, component.id, layout), inventory);
    // Checked for the temporary directory as well, so that too long a path shows up now and not
    // halfway through the installation.
    assertInventoryBudget(path.join(temporary, name), inventory);
    planned.push({ name, component, inventory });
  }
  return planned;
}

/**
 * Plans nothing. It only checks that the paths fit, and reports when the active engine is the one
 * from the package but no longer whole.
 */
async function checkEngine(
  { home, layout, temporary, signal, ...rest }: Transaction,
  receipt?: InstallationReceipt,
) {
  if (!rest.engine) return;
  const { id, inventory } = rest.engine.manifest;
  assertInventoryBudget(componentPath(home, "engine", id, layout), inventory);
  assertInventoryBudget(path.join(temporary, "engine"), inventory);
  // A package with another id is a change of engine, so the state of the active one doesn't matter
  // here.
  const isActive = receipt?.engine?.id === id;
  if (isActive && !(await isInstalled(home, "engine", id, inventory, layout, { signal }))) {
    rest.onCurrentInvalid?.();
  }
}

async function installedProblem(
  { home, layout, signal, diagnostic }: Transaction,
  { name, component: { id }, inventory }: PlannedComponent,
): Promise<DirectoryProblem | undefined> {
  if (!(await componentPathMatches(home, name, id, layout))) return "missing";
  return inPhase(diagnostic, `verify.existing.${name}`, () =>
    directoryProblem(componentPath(home, name, id, layout), inventory, { signal, diagnostic }),
  );
}

/**
 * Tries the sources that need no network first. The action is a word for the diagnostic, and
 * planComponents takes it off again.
 */
async function chooseSource(
  { home, legacyHome, signal, diagnostic }: Transaction,
  planned: PlannedComponent,
): Promise<PendingComponent & { readonly action: string }> {
  const { name, component, inventory } = planned;
  if (legacyHome !== undefined) {
    const legacyDirectory = componentPath(legacyHome, name, component.id, "legacy");
    const isWhole = await inPhase(diagnostic, `verify.legacy.${name}`, () =>
      verifyDirectory(legacyDirectory, inventory, { signal, diagnostic }),
    );
    if (isWhole) return { ...planned, legacyDirectory, action: "copy" };
  }
  const archive = await reuseArchive([home, legacyHome], component.archive, signal);
  if (archive !== undefined) return { ...planned, archive, action: "cache" };
  const partial = await statusIfPresent(archivePath(home, component.archive));
  // For an archive of 1000 bytes, a file of 400 can be resumed, while one of 0 or 1000 counts as a
  // new download. One of full size gets here only when reuseArchive didn't accept it.
  const isBegun = partial?.isFile() === true && partial.size > 0 && partial.size < component.archive.bytes;
  return { ...planned, action: isBegun ? "resume" : "download" };
}

/** Finds out what is missing before anything large is written. */
export async function planComponents(
  transaction: Transaction,
  receipt: InstallationReceipt | undefined,
): Promise<{ readonly planned: readonly PlannedComponent[]; readonly pending: readonly PendingComponent[] }> {
  const { signal, update, diagnostic, offline, onCurrentInvalid } = transaction;
  update({ stage: "validating", percent: 0 });
  const planned = await readInventories(transaction);
  await checkEngine(transaction, receipt);
  const pending: PendingComponent[] = [];
  for (const each of planned) {
    signal.throwIfAborted();
    const { name, component } = each;
    update({ stage: "validating", percent: 0, component: name });
    const problem = await installedProblem(transaction, each);
    if (!problem) {
      diagnostic?.component(name, component.id, "reuse", "verified");
      continue;
    }
    // The same id in the receipt means that the active installation itself is damaged. A different
    // id is only an update, and says nothing about what is running.
    if (receipt?.release.components[name]?.id === component.id) onCurrentInvalid?.();
    const { action, ...chosen } = await chooseSource(transaction, each);
    diagnostic?.component(name, component.id, action, problem);
    pending.push(chosen);
  }
  // Decided after the loop, so that the diagnostic has an entry for each planned component before
  // the failure.
  if (offline && pending.some(({ legacyDirectory, archive }) => !legacyDirectory && !archive)) {
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  }
  // planned keeps the reused components too; pending has only those that must be put in place.
  return { planned, pending };
}
