import { constants, open, type FileHandle } from "node:fs/promises";
import { fileFailure, ToolFailure } from "../tool.ts";

/** Opens what really is a file: a pipe or a device would never come to an end. */
export async function openFile(path: string, name: string): Promise<FileHandle> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch((failure: unknown) => {
    throw fileFailure(name, failure);
  });
  const found = await file.stat();
  if (found.isFile()) return file;
  await file.close();
  throw new ToolFailure(
    "TOOL_NOT_A_FILE",
    found.isDirectory() ? `${name} is a folder.` : `${name} is not a file.`,
  );
}
