/** Imported first by programs that run what was built, outside Vitest, which builds by itself. */
import { prepareOrExit } from "../../scripts/prepare.mjs";

await prepareOrExit();
