/*
 * Turns an Outlook message container into text laid out like an ordinary mail: header lines, then
 * the body, then its attachments. The container becomes one map from path to content, which the
 * nested helpers share. They look fields up below a folder's path, so the same code serves the
 * mail itself, its recipients, its attachments and, by recursion, mails within it.
 */
import { CFB } from "@e965/xlsx";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";

/** Each field of a mail is a file in its container, named by the field's number and type. */
const FIELDS = {
  subject: "0037",
  sender: "0C1A",
  senderAddress: "5D01",
  anySenderAddress: "0C1F",
  name: "3001",
  address: "39FE",
  anyAddress: "3003",
  text: "1000",
  page: "1013",
  fileName: "3707",
  shortFileName: "3704",
} as const;

/** Those of a fixed length stand together. */
const NUMBERS = { recipientKind: 0x0c150003, sent: 0x00390040, received: 0x0e060040 } as const;
/**
 * The index is the stored kind. Zero gives an empty string, which falls back to "To".
 */
const RECIPIENTS = ["", "To", "Cc", "Bcc"] as const;
const ATTACHED_MAIL = "__substg1.0_3701000D/";

/**
 * Milliseconds from 1601, where the stored times begin, to 1970: 116444736000000000 / 10000 minus
 * this is 0.
 */
const YEAR_1970 = 11_644_473_600_000n;

interface Container {
  readonly FullPaths: readonly string[];
  readonly FileIndex: readonly { readonly content?: Uint8Array | readonly number[] }[];
}

const isAddress = (text: string) => text.includes("@");

/** Outlook's own files of mails, which it also hands over when somebody drags one. With the headers that others write. */
export function outlookMail(bytes: Uint8Array, fromHtml: (html: string) => string): string {
  const { FullPaths, FileIndex } = CFB.read(bytes, { type: "array" }) as Container;
  const [root = ""] = FullPaths;
  // Without the root's name, the outermost mail has the folder "", and paths are joined by simply
  // appending.
  const files = new Map(FullPaths.map((name, at) => [name.slice(root.length), FileIndex[at]?.content]));
  const contentOf = (name: string) => Buffer.from(files.get(name) ?? []);
  const foldersIn = (folder: string, kind: string) =>
    [...files.keys()].filter((name) => {
      // Keeps direct subfolders only: the first slash of the rest must be its last character, so
      // what lies deeper is left out.
      const rest = name.startsWith(folder + kind) && name.slice(folder.length);
      return rest && rest.indexOf("/") === rest.length - 1;
    });

  const read = (folder: string, field: keyof typeof FIELDS): string => {
    const name = `${folder}__substg1.0_${FIELDS[field]}`;
    // Type 001F is UTF-16. The other types hold bytes whose encoding has to be detected, so they
    // count only when this is empty.
    const text = contentOf(`${name}001F`).toString("utf16le");
    const older = [`${name}001E`, `${name}0102`].map(contentOf).find(({ length }) => length > 0);
    return (text || (older ? decodeText(older) : "")).replace(/\0+$/, "");
  };
  const readNumber = (folder: string, field: keyof typeof NUMBERS): bigint => {
    const all = contentOf(`${folder}__properties_version1.0`);
    // Entries take 16 bytes, with the value in the last 8. Counting from the end avoids depending
    // on the length of the header before them.
    for (let at = all.length - 16; at >= 0; at -= 16)
      if (all.readUInt32LE(at) === NUMBERS[field]) return all.readBigUInt64LE(at + 8);
    return 0n;
  };
  const person = (name: string, addresses: readonly string[]) => {
    // Addresses without "@", such as Exchange's internal ones, are passed over.
    const address = addresses.find(isAddress);
    return address && address !== name ? `${name} <${address}>`.trim() : name;
  };

  function mailIn(folder: string): string {
    const recipients = foldersIn(folder, "__recip_version1.0_").map((each) => ({
      kind: RECIPIENTS[Number(readNumber(each, "recipientKind") & 3n)] || "To",
      who: person(read(each, "name"), [read(each, "address"), read(each, "anyAddress")]),
    }));
    // An absent time is 0n, which is falsy; without either, the date line is dropped.
    const time = readNumber(folder, "sent") || readNumber(folder, "received");
    const sender = [read(folder, "senderAddress"), read(folder, "anySenderAddress")];
    const headers = [
      ["From", person(read(folder, "sender"), sender)],
      ...RECIPIENTS.map((kind) => [
        kind,
        recipients
          .filter((each) => each.kind === kind)
          .map(({ who }) => who)
          .join(", "),
      ]),
      ["Date", time && new Date(Number(time / 10_000n - YEAR_1970)).toUTCString()],
      ["Subject", read(folder, "subject")],
    ];
    const attachments = foldersIn(folder, "__attach_version1.0_").map((each) => {
      if (files.has(each + ATTACHED_MAIL)) return `Attached mail:\n${mailIn(each + ATTACHED_MAIL)}`;
      const name = read(each, "fileName") || read(each, "shortFileName") || read(each, "name");
      return `Content-Disposition: attachment; filename="${name}"`;
    });
    // The HTML page is converted only if the plain text is blank.
    return [
      headers.flatMap(([name, value]) => (value ? `${name}: ${value}` : [])).join("\n"),
      read(folder, "text").replaceAll("\r\n", "\n").trim() || fromHtml(read(folder, "page")),
      ...attachments,
    ].join("\n\n");
  }
  return mailIn("");
}
