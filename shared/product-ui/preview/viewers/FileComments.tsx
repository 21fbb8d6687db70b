/*
 * Lists a file's comments under a summary with their count, folded at first and scrolling within
 * half the height of the parent.
 */
import { useTranslate } from "../../i18n/useTranslate.ts";

/** What is noted in a file, and stands on none of its pages. */
export function FileComments({ comments = [] }: { readonly comments?: readonly string[] | undefined }) {
  const t = useTranslate();
  // Covers a missing list as well, through the default, so no bar with a count of zero appears.
  if (comments.length === 0) return undefined;
  return (
    <details className="max-h-1/2 shrink-0 overflow-y-auto border-b border-line bg-warning-soft px-4 py-2 text-sm">
      <summary className="cursor-pointer">
        {t("documentPreview.comments", { count: comments.length })}
      </summary>
      <ul className="mt-1 list-disc pl-5 select-text">
        {comments.map((comment, index) => (
          <li key={index} className="wrap-anywhere whitespace-pre-wrap">
            {comment}
          </li>
        ))}
      </ul>
    </details>
  );
}
