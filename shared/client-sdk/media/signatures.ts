const SIGNATURES = [
  ["image/png", /^\x89PNG/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8/],
  ["image/webp", /^RIFF.{4}WEBP/s],
  ["video/mp4", /^.{4}ftyp/s],
  ["video/webm", /^.\x45\xdf\xa3/],
] as const;

/** The media type that a file's first 12 bytes tell, read as Latin-1. Names and headers are often wrong. */
export const signedMediaType = (head: string) =>
  SIGNATURES.find(([, signature]) => signature.test(head))?.[0];
