import { isSkillUploadSystemPath, isZipName } from "@corvane/client-sdk/skills/files.ts";
import { isKeyFile, mayBePrivateKey } from "@corvane/client-sdk/skills/keyFiles.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { uploadPathOf } from "./serialize.ts";

const MAX_KEY_BYTES = 1024 * 1024;

async function* entriesOf(files: readonly File[]) {
  const [only] = files;
  if (only && files.length === 1 && isZipName(only.name)) {
    for (const entry of openZip(new Uint8Array(await only.arrayBuffer())))
      if (!entry.isDirectory) yield { path: entry.name, read: () => entry.read(MAX_KEY_BYTES) };
    return;
  }
  for (const file of files)
    yield { path: uploadPathOf(file), read: () => file.slice(0, MAX_KEY_BYTES).arrayBuffer() };
}

/** The paths of those files that the import leaves out, since they hold keys. */
export async function keyFilesAmong(files: readonly File[]): Promise<string[]> {
  const found: string[] = [];
  for await (const { path, read } of entriesOf(files)) {
    if (isSkillUploadSystemPath(path)) continue;
    // The host says what is wrong with what can't be read.
    const bytes = mayBePrivateKey(path) ? await read().catch(() => undefined) : undefined;
    if (isKeyFile(path, new TextDecoder().decode(bytes))) found.push(path);
  }
  return found;
}
