// `npm run bench [name …]`: every program in bench/ measures against its own yardstick in the same run.
// `npm run bench pageOpening /skills /members` opens only these pages.
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import path from "node:path";
import { prepareOrExit } from "./prepare.mjs";
import { node, root } from "./setup.mjs";

await prepareOrExit();

const isRoute = (/** @type {string} */ argument) => argument.startsWith("/");
const routes = process.argv.slice(2).filter(isRoute);
const wanted = process.argv.slice(2).filter((argument) => !isRoute(argument));
const missed = readdirSync(path.join(root, "bench"))
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => wanted.length === 0 || wanted.some((name) => file.startsWith(name)))
  .filter((file) => {
    console.log(`\n${file.replace(".bench.ts", "")}`);
    return (
      spawnSync(node, [path.join(root, "bench", file), ...routes], { cwd: root, stdio: "inherit" }).status !==
      0
    );
  });
if (missed.length > 0) {
  console.error(`\nMissed: ${missed.join(", ")}`);
  process.exit(1);
}
