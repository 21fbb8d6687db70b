import type { ReadPart } from "../text/parts.ts";
import { editTexts } from "./documentTexts.ts";
import { dropSlide, isWholeSlide } from "./dropSlide.ts";
import { passageLines } from "./lines.ts";
import { addSlides, fillSlide, SLIDE, takeNewSlides } from "./newSlides.ts";
import type { EditedParts, Passage } from "./passage.ts";
import { WorkbookParts } from "./workbookParts.ts";

/** Changes the words on slides, fills in empty ones, and adds those that the passage names as slides are read. */
export function editSlides(read: ReadPart, names: readonly string[], passage: Passage): EditedParts {
  const { rest, added } = takeNewSlides(passage);
  const old = passage.old.split(SLIDE);
  const [before = "", number, content = ""] = old;
  if (old.length === 3 && before.trim() === "" && passage.new.trim() === "") {
    const parts = new WorkbookParts(read, names);
    if (isWholeSlide(parts, Number(number), content)) {
      dropSlide(parts, Number(number));
      const remark = `Slide ${number} is gone with all that was on it, and those behind it have moved up.`;
      return { count: 1, parts: parts.changed, remark };
    }
  }
  // A template's slides are empty, and it may have none yet.
  const isEmpty = old.every((part, at) => at % 2 === 1 || part.trim() === "");
  // Whoever only adds a slide may leave out what stands before it.
  const text = added.length > 0 && rest.trim() === "" ? passage.old : rest;
  const edited = isEmpty ? undefined : editTexts(read, names, { ...passage, new: text });
  if (edited && (added.length === 0 || edited.parts.size === 0)) return edited;
  const parts = new WorkbookParts((name) => edited?.parts.get(name) ?? read(name), names);
  if (isEmpty) {
    const filled = [old[1], ...text.split(SLIDE)];
    for (let at = 0; at < filled.length; at += 2) {
      const [number, lines] = [Number(filled[at]), passageLines(filled[at + 1] ?? "")];
      if (lines.length > 0 && !fillSlide(parts, { number, lines })) return { count: 0, parts: new Map() };
    }
  }
  const remark = addSlides(parts, added).join(" ");
  return { count: 1, parts: new Map([...(edited?.parts ?? []), ...parts.changed]), remark };
}
