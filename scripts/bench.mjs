// `npm run bench [name …]`: every program in bench/ measures against its own yardstick in the same run.
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import path from "node:path";
import { prepareOrExit } from "./prepare.mjs";
import { node, root } from "./setup.mjs";

await prepareOrExit();

const wanted = process.argv.slice(2);
const missed = readdirSync(path.join(root, "bench"))
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => wanted.length === 0 || wanted.some((name) => file.startsWith(name)))
  .filter((file) => {
    console.log(`\n${file.replace(".bench.ts", "")}`);
    return spawnSync(node, [path.join(root, "bench", file)], { cwd: root, stdio: "inherit" }).status !== 0;
  });
if (missed.length > 0) {
  console.error(`\nMissed: ${missed.join(", ")}`);
  process.exit(1);
}
