/** A multiple of 3, so that the slices' encodings join without padding between them. */
const SLICE_BYTES = 0x6000;

export async function fileToBase64(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let text = "";
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES)));
  }
  return text;
}
