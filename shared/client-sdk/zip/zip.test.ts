/*
 * Tests the ZIP reader and writer against each other, against ExcelJS and against `node:zlib`.
 * Most archives come from `writeZip` and then have bytes changed or added, so that each case
 * differs from a valid archive in a known place. The fixed offsets are those of the ZIP headers,
 * and the end record tells where the directory starts.
 */
import { crc32, inflateRawSync } from "node:zlib";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { decodeEntryName, findZipEnd, openZip } from "./reader.ts";
import { writeZip } from "./writer.ts";

const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/** An archive of one file, with a field of its central directory header changed. */
async function patched(change: (header: Buffer) => unknown, content = "x".repeat(100_000)) {
  const archive = Buffer.from(await writeZip([{ name: "a.txt", content }]));
  // `subarray` shares its memory with the archive, so `change` edits it in place. The local header
  // keeps its values, since the reader takes sizes, flags and method from the directory.
  change(archive.subarray(archive.readUInt32LE(findZipEnd(archive) + 16)));
  return archive;
}

test("reads another program's archive, and writes one that it can read", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("预算").addRow(["total", 42]);
  const entries = [...openZip(new Uint8Array(await workbook.xlsx.writeBuffer()))];
  const files = entries.filter(({ isDirectory }) => !isDirectory);
  const rewritten = await writeZip(
    await Promise.all(files.map(async (entry) => ({ name: entry.name, content: await entry.read(1e6) }))),
  );
  const read = await new ExcelJS.Workbook().xlsx.load(rewritten.buffer);
  expect(read.getWorksheet("预算")?.getCell("B1").value).toBe(42);
  // Offset 14 is the checksum in the first local header, compared here with the one that Node.js
  // computes.
  expect(Buffer.from(rewritten).readUInt32LE(14)).toBe(crc32(await files[0]!.read(1e6)));
});

test("finds the end behind the longest comment, and no further", async () => {
  const archive = await writeZip([{ name: "说明\\a.txt", content: "" }]);
  // The zeros stand for a comment. The record's comment length stays 0, which `findZipEnd` doesn't
  // look at.
  const padded = (length: number) => Buffer.concat([archive, Buffer.alloc(length)]);
  const [entry] = openZip(padded(65_535));
  // The limit of 0 is enough, because an empty file's size doesn't exceed it.
  expect([entry!.name, text(entry!.readSync(0, inflateRawSync))]).toEqual(["说明/a.txt", ""]);
  expect(() => [...openZip(padded(65_536))]).toThrow("ZIP_INVALID");
});

test.each([
  ["é.txt", "e92e747874"],
  ["模板.txt", "e6a8a1e69dbf2e747874"],
  ["模板.txt", "c4a3b0e52e747874"],
  ["Größe.txt", "477294e1652e747874"],
  ["テスト", "836583588367"],
])("a name without the UTF-8 flag is read in the encoding that it has: %s, %s", async (name, bytes) => {
  // The placeholder has as many bytes as the name that replaces it, so no length or offset has to
  // change.
  const archive = Buffer.from(await writeZip([{ name: "x".repeat(bytes.length / 2), content: "" }]));
  const header = archive.subarray(archive.readUInt32LE(findZipEnd(archive) + 16));
  header.fill(0, 8, 10).write(bytes, 46, "hex");
  expect([...openZip(archive)][0]!.name).toBe(name);
});

test("the bytes of a Japanese name may be Western letters, too, and its reader's language decides", () => {
  // 0x97 and 0x8E are "ù" and "Ä" in the Western reading, and 0x5C is a backslash, which becomes
  // "/". In Shift_JIS, 0x5C is the second byte of "予".
  const budget = Buffer.from("975c8e5a2e747874", "hex");
  expect([decodeEntryName(budget), decodeEntryName(budget, "ja-JP")]).toEqual(["ù/ÄZ.txt", "予算.txt"]);
});

// The first case declares 10 bytes for 100,000, so inflating stops with an error. An overstated
// size inflates without one and fails only when the lengths are compared.
test.each<[string, (header: Buffer) => unknown, string]>([
  ["a bomb that understates its size", (header) => header.writeUInt32LE(10, 24), "ZIP_ENTRY_INVALID"],
  ["a size above the limit", (header) => header.writeUInt32LE(4e9, 24), "ZIP_EXPANDED_TOO_LARGE"],
  ["an overstated size", (header) => header.writeUInt32LE(100_001, 24), "ZIP_COMPRESSION_UNSUPPORTED"],
  ["another method", (header) => header.writeUInt16LE(12, 10), "ZIP_COMPRESSION_UNSUPPORTED"],
  ["encryption", (header) => header.writeUInt16LE(1, 8), "ZIP_ENTRY_INVALID"],
  ["truncated data", (header) => header.writeUInt32LE(20, 20), "ZIP_ENTRY_INVALID"],
  ["a local header beyond the end", (header) => header.writeUInt32LE(1e6, 42), "ZIP_ENTRY_INVALID"],
  ["a name beyond the end", (header) => header.writeUInt16LE(9999, 28), "ZIP_DIRECTORY_INVALID"],
])("refuses %s", async (_, change, code) => {
  const archive = await patched(change);
  // `openZip` is a generator and checks nothing until it is iterated, so it has to run inside the
  // expectation.
  const first = () => [...openZip(archive)][0]!;
  expect(() => first().readSync(1e6, inflateRawSync)).toThrow(code);
  // The async wrapper turns an error that `openZip` throws at once into a rejection.
  await expect(async () => first().read(1e6)).rejects.toThrow(code);
});
