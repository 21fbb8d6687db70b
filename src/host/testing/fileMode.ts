import { statSync } from "node:fs";
import { expect } from "vitest";

/** Windows keeps no modes; there, the folder of the user's data is private as a whole. */
export function expectMode(file: string, mode: number): void {
  if (process.platform !== "win32") expect(statSync(file).mode & 0o777, file).toBe(mode);
}
