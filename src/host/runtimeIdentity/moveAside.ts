import { randomUUID } from "node:crypto";
import { rename } from "node:fs/promises";

/** A damaged identity file is kept under a name that nothing reads, never deleted. */
export const moveAside = (file: string): Promise<void> => rename(file, `${file}.${randomUUID()}.corrupt`);
