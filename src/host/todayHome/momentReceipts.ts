import { readFile } from "node:fs/promises";
import path from "node:path";
import type { MomentReceiptStore } from "../../main/todayHome/moments/core.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";

export const createMomentReceipts = (root: string): MomentReceiptStore => ({
  load: (name) =>
    readFile(path.join(root, name), "utf8").catch((failure: NodeJS.ErrnoException) => {
      if (failure.code === "ENOENT") return undefined;
      throw failure;
    }),
  save: (name, content) => writeFileAtomically(path.join(root, name), content),
});
