// Gets the checkout ready to run. Plain JavaScript without dependencies, as in setup.mjs.
import path from "node:path";
import { buildIfChanged, builds } from "./builds.mjs";
import { installPackages, requireUsablePlace } from "./setup.mjs";
import { prepareSystem } from "./system.mjs";
import { inTurn } from "./turns.mjs";

const mark = path.join(builds, ".preparing");

/**
 * Throws what to tell the user, who may leave once the packages are being downloaded. Starts that come at the same
 * time install and build only once.
 */
export const prepare = ({ window = true, build = true } = {}) =>
  inTurn(mark, async () => {
    await requireUsablePlace();
    await prepareSystem({ window });
    await installPackages();
    if (build) await buildIfChanged();
  });

/**
 * For a program that can do nothing before.
 *
 * @param {Parameters<typeof prepare>[0]} [needs]
 */
export async function prepareOrExit(needs) {
  try {
    await prepare(needs);
  } catch (failure) {
    console.error(/** @type {Error} */ (failure).message);
    process.exit(1);
  }
}
