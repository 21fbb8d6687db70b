import { withFieldTexts } from "@corvane/client-sdk/documents/officeText.ts";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { markAnchors, markFrames } from "./anchors.ts";
import { Looks } from "./looks.ts";
import { markPart } from "./marks.ts";
import { INCOMPLETE, Part } from "./part.ts";
import { simplify } from "./simplify.ts";

const MARKED_PART = /^word\/(?:document|header|footer|footnotes|endnotes)\d*\.xml$/;
/** Charts, diagrams and pictures of kinds that no browser shows: without them, the file would lack something. */
const UNDRAWN = /^word\/(?:charts|diagrams)\/|^word\/media\/.*\.(?:emf|wmf|emz|wmz|tiff?|pict?)$/i;

/** Brings a file into a form in which all that it says is drawn. Gives the text of its body, too. */
export function prepareFile(bytes: Uint8Array) {
  const parts = unzipSync(bytes);
  if (Object.keys(parts).some((name) => UNDRAWN.test(name))) throw new Error(INCOMPLETE);
  const [parser, serializer] = [new DOMParser(), new XMLSerializer()];
  const read = (name: string) => {
    const xml = parts[name] && withFieldTexts(strFromU8(parts[name]));
    const document = xml && parser.parseFromString(xml, "application/xml");
    return document && !document.querySelector("parsererror") ? new Part(document) : undefined;
  };
  const store = (name: string, { document }: Part) => {
    parts[name] = strToU8(serializer.serializeToString(document));
  };
  const styles = read("word/styles.xml");
  const looks = new Looks(styles, read("word/numbering.xml"));
  let text = "";
  for (const name of Object.keys(parts).filter((each) => MARKED_PART.test(each))) {
    const part = read(name);
    if (!part) continue;
    simplify(part);
    markAnchors(part);
    markFrames(part);
    markPart(part);
    looks.apply(part);
    store(name, part);
    if (name.startsWith("word/document"))
      text = part
        .all("t")
        .map(({ textContent }) => textContent)
        .join("");
  }
  if (styles) {
    markPart(styles);
    store("word/styles.xml", styles);
  }
  return { file: zipSync(parts, { level: 0 }), text };
}
