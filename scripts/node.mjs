// `npm run node -- FILE …` runs a file of the project on its own Node, which reads TypeScript.
import { spawn } from "node:child_process";
import { prepareOrExit } from "./prepare.mjs";
import { endWith } from "./processes.mjs";
import { node, root } from "./setup.mjs";

await prepareOrExit({ window: false, build: false });
endWith(spawn(node, process.argv.slice(2), { cwd: root, stdio: "inherit" }));
