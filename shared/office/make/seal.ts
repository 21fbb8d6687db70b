import { createHash } from "node:crypto";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { writeZip, type ZipFile } from "@corvane/client-sdk/zip/writer.ts";

/** Any program that reads the file skips an XML comment, and none that saves it anew leaves all else as it was. */
const SEAL = /<!--made from Markdown: ([\da-f]{64})-->$/;
const MAIN_PART = /^(?:word\/document|xl\/workbook)\.xml$/;

const MAX_BYTES = 256 * 1024 * 1024;

async function filesOf(bytes: Uint8Array): Promise<ZipFile[]> {
  const files: ZipFile[] = [];
  let size = 0;
  for (const entry of openZip(bytes)) {
    size += entry.size;
    if (size > MAX_BYTES) throw new Error("OFFICE_FILE_TOO_LARGE");
    files.push({ name: entry.name, content: await entry.read(MAX_BYTES) });
  }
  return files;
}

function digestOf(files: readonly ZipFile[]): string {
  const hash = createHash("sha256");
  for (const { name, content } of files) hash.update(`${name}\n${content.length}\n`).update(content);
  return hash.digest("hex");
}

const replaceMain = (files: readonly ZipFile[], replace: (xml: string) => string): ZipFile[] =>
  files.map((file) =>
    MAIN_PART.test(file.name)
      ? { ...file, content: Buffer.from(replace(Buffer.from(file.content).toString())) }
      : file,
  );

/** Notes in a file that was made from Markdown what is in it. */
export async function sealDocument(bytes: Uint8Array): Promise<Uint8Array> {
  const files = replaceMain(await filesOf(bytes), (xml) => xml.replace(SEAL, "").trimEnd());
  const seal = `<!--made from Markdown: ${digestOf(files)}-->`;
  return writeZip(replaceMain(files, (xml) => xml + seal));
}

/** Whether the file still holds what was made from Markdown, and nothing that somebody else has put in. */
export async function isSealed(bytes: Uint8Array): Promise<boolean> {
  try {
    const main = Array.from(openZip(bytes)).find(({ name }) => MAIN_PART.test(name));
    // Few files are, and reading all of one takes long.
    if (!main || !SEAL.test(Buffer.from(await main.read(MAX_BYTES)).toString())) return false;
    let seal: string | undefined;
    const files = replaceMain(await filesOf(bytes), (xml) => {
      seal = SEAL.exec(xml)?.[1];
      return xml.replace(SEAL, "");
    });
    return seal !== undefined && seal === digestOf(files);
  } catch {
    return false;
  }
}
