import { constants, open, type FileHandle } from "node:fs/promises";
import { ToolFailure } from "./tool.ts";

/** Opens what really is a file: a pipe or a device would never come to an end. */
export async function openFile(path: string, name: string): Promise<FileHandle> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch((failure: unknown) => {
    const { code } = failure as NodeJS.ErrnoException;
    throw new ToolFailure(code === "ENOENT" ? `There is no ${name}.` : `${name}: ${code}`);
  });
  if ((await file.stat()).isFile()) return file;
  await file.close();
  throw new ToolFailure(`${name} is not a file.`);
}
