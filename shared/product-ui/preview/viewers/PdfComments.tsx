/*
 * Collects what is said in a PDF's annotations and lists it above the pages, one string per
 * remark. `readPdfComments` asks the whole document which pages have remarks, then reads those
 * pages in order for the wording. A failed read leaves the list as it was.
 */
import { AnnotationType, type PDFDocumentProxy } from "pdfjs-dist";
import { useEffect, useState } from "react";
import { FileComments } from "./FileComments.tsx";

interface Annotation {
  readonly annotationType: number;
  readonly annotationFlags: number;
  readonly pageIndex: number;
  readonly contentsObj?: { readonly str: string };
  readonly titleObj?: { readonly str: string };
  /** What is marked. */
  readonly overlaidText?: string;
}

const { TEXT, CARET, HIGHLIGHT, UNDERLINE, SQUIGGLY, STRIKEOUT } = AnnotationType;
const { SQUARE, CIRCLE, LINE, POLYLINE, POLYGON, INK, STAMP } = AnnotationType;
const WRITTEN = [TEXT, CARET, HIGHLIGHT, UNDERLINE, SQUIGGLY, STRIKEOUT];
/** A page shows the marks, but not what is said of them. */
const REMARKS = new Set([...WRITTEN, SQUARE, CIRCLE, LINE, POLYLINE, POLYGON, INK, STAMP]);
/** Invisible, hidden or not for screens. */
const UNSEEN = 0b10_0011;

const onOneLine = (text = "") => text.replace(/\s+/g, " ").trim();

export async function readPdfComments(
  pdf: Pick<PDFDocumentProxy, "getAnnotationsByType" | "getPage">,
): Promise<string[]> {
  // Flag 2 shares a bit with UNSEEN and rules a remark out, while flag 4 doesn't.
  const isSaid = ({ annotationType, annotationFlags, contentsObj }: Annotation) =>
    REMARKS.has(annotationType) && !(annotationFlags & UNSEEN) && Boolean(contentsObj?.str.trim());
  const found = ((await pdf.getAnnotationsByType(REMARKS, new Set())) ?? []) as (Annotation | null)[];
  // `pageIndex` counts from 0 and `getPage` from 1. The set keeps a page with several remarks from
  // being read twice.
  const pages = new Set(found.flatMap((each) => (each && isSaid(each) ? each.pageIndex + 1 : [])));
  const comments: string[] = [];
  // Without the comparison, numbers would be sorted as text, with page 10 before page 2.
  for (const number of [...pages].toSorted((one, other) => one - other)) {
    const annotations = (await (await pdf.getPage(number)).getAnnotations()) as Annotation[];
    for (const { contentsObj, titleObj, overlaidText } of annotations.filter(isSaid)) {
      // The remark keeps its inner line breaks; the marked words and the author are put on one
      // line.
      const [text = "", marked, author] = [contentsObj?.str.trim(), onOneLine(overlaidText), titleObj?.str];
      // Some programs repeat there what is marked.
      if (onOneLine(text) !== marked)
        comments.push(`${marked && `“${marked}” `}${author ? `${onOneLine(author)}: ` : ""}${text}`);
    }
  }
  return comments;
}

/** What reviewers have written into a PDF, above its pages. */
export function PdfComments({ pdf }: { readonly pdf: PDFDocumentProxy }) {
  const [comments, setComments] = useState<readonly string[]>([]);
  useEffect(() => {
    let active = true;
    readPdfComments(pdf).then(
      (found) => active && setComments(found),
      () => undefined,
    );
    return () => void (active = false);
  }, [pdf]);
  return <FileComments comments={comments} />;
}
