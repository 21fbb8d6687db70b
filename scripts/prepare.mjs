// Gets the checkout ready to run. Plain JavaScript without dependencies, as in setup.mjs.
import path from "node:path";
import { buildIfChanged, builds } from "./builds.mjs";
import { installPackages } from "./setup.mjs";
import { inTurn } from "./turns.mjs";
import { prepareWindow } from "./window.mjs";

const mark = path.join(builds, ".preparing");

/** Throws what to tell the user. Starts that come at the same time install and build only once. */
export const prepare = () =>
  inTurn(mark, async () => {
    await installPackages();
    await prepareWindow();
    await buildIfChanged();
  });

/** For a program that can do nothing before. */
export async function prepareOrExit({ build = true } = {}) {
  try {
    await (build ? prepare() : inTurn(mark, installPackages));
  } catch (failure) {
    console.error(/** @type {Error} */ (failure).message);
    process.exit(1);
  }
}
