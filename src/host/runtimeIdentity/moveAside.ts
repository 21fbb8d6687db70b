import { randomUUID } from "node:crypto";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";

/** A damaged identity file is kept under a name that nothing reads, never deleted. */
export const moveAside = (file: string): Promise<void> =>
  moveWhenFree(file, `${file}.${randomUUID()}.corrupt`);
