import type { ReadPart } from "../text/parts.ts";
import { editTexts } from "./documentTexts.ts";
import { passageLines } from "./lines.ts";
import { addSlides, fillSlide, takeNewSlides } from "./newSlides.ts";
import type { EditedParts, Passage } from "./passage.ts";
import { WorkbookParts } from "./workbookParts.ts";

const EMPTY_SLIDE = /^\s*## Slide (\d+)(?: \(hidden\))?\s*$/;

/** Changes the words on slides, fills in empty ones, and adds those that the passage names as slides are read. */
export function editSlides(read: ReadPart, names: readonly string[], passage: Passage): EditedParts {
  const { rest, added } = takeNewSlides(passage);
  const [, empty] = EMPTY_SLIDE.exec(passage.old) ?? [];
  // Whoever only adds a slide may leave out what stands before it.
  const text = added.length > 0 && rest.trim() === "" ? passage.old : rest;
  const edited = empty === undefined ? editTexts(read, names, { ...passage, new: text }) : undefined;
  if (edited && (added.length === 0 || edited.parts.size === 0)) return edited;
  const parts = new WorkbookParts((name) => edited?.parts.get(name) ?? read(name), names);
  const lines = edited ? [] : passageLines(text).filter((line) => !EMPTY_SLIDE.test(line.text));
  if (lines.length > 0 && !fillSlide(parts, { number: Number(empty), lines }))
    return { count: 0, parts: new Map() };
  const remark = addSlides(parts, added).join(" ");
  return { count: 1, parts: new Map([...(edited?.parts ?? []), ...parts.changed]), remark };
}
