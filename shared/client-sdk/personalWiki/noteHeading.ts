const HEADING = /^\s*#[ \t]+([^\n]*)/;

const wordsOf = (text: string) =>
  ` ${text
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu)
    ?.join(" ")} `;

/** Whether a text begins with a heading that says more than the title of its note. */
export function hasOwnHeading(title: string, markdown: string): boolean {
  const heading = HEADING.exec(markdown)?.[1];
  return heading !== undefined && !wordsOf(title).includes(wordsOf(heading));
}

/** A new note's title takes the place of the heading that its text begins with, so one of its own goes below that. */
export const keepOwnHeading = (title: string, markdown: string): string =>
  hasOwnHeading(title, markdown) ? `# ${title}\n\n${markdown.trimStart()}` : markdown;
