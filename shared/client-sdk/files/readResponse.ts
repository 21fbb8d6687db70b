/** Reads a body while counting it; throws `code` as soon as it is announced or found to be too large. */
export async function readResponseLimited(
  response: Response,
  maxBytes: number,
  code: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const reader = response.body?.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  try {
    if (Number(response.headers.get("content-length")) > maxBytes) throw new Error(code);
    for (let next = await reader?.read(); next?.value; next = await reader?.read()) {
      length += next.value.length;
      if (length > maxBytes) throw new Error(code);
      chunks.push(next.value);
    }
  } finally {
    void reader?.cancel().catch(() => undefined);
  }
  const bytes = new Uint8Array(length);
  let offset = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, offset);
    offset += chunk.length;
  }
  return bytes;
}
