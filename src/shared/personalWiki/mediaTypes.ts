import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";

const OWN = new Map<string, string>([
  ["svg", "image/svg+xml"],
  ["m4v", "video/x-m4v"],
  ["flac", "audio/flac"],
  ["aac", "audio/aac"],
  ["opus", "audio/opus"],
  ["amr", "audio/amr"],
]);

/** The media type of a file in the wiki, by its name alone. */
export function personalWikiMediaType(name: string): string {
  // What a reply's sound is called when it is saved into the wiki.
  if (/^audio-[1-9]\d*\.webm$/i.test(name)) return "audio/webm";
  return OWN.get(/\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? "") ?? workbenchAttachmentMediaType(name);
}
