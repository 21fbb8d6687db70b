const DELIMITER = /^[ \t>]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*$/;
const CODE = /(?<!`)(`+)(?!`)([^`]+)\1(?!`)/g;
const BAR = /(?<!\\)\|/g;
const MAX_LINE_LENGTH = 4000;

const columnsOf = (row: string) =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(BAR).length;

/**
 * In a table, a "|" parts cells even within code, so that "`ps aux | grep node`" would lose it and push its row's other
 * cells below the next headings. Where a row has too many cells for that reason, its code keeps the sign.
 */
export function withCellCode(markdown: string): string {
  if (!/`[^`\n|]*\|[^`\n]*`/.test(markdown)) return markdown;
  const lines = markdown.split("\n");
  let [columns, isCode] = [0, false];
  return lines
    .map((line, at) => {
      if (/^[ \t>]*(?:`{3}|~{3})/.test(line)) isCode = !isCode;
      const next = lines[at + 1] ?? "";
      if (isCode || !line.includes("|")) columns = 0;
      else if (next.length <= MAX_LINE_LENGTH && next.includes("|") && DELIMITER.test(next))
        columns = columnsOf(next);
      if (columns === 0 || !line.includes("`") || line.length > MAX_LINE_LENGTH || columnsOf(line) <= columns)
        return line;
      const escaped = line.replace(CODE, (code) => code.replace(BAR, "\\|"));
      return columnsOf(escaped) === columns ? escaped : line;
    })
    .join("\n");
}
