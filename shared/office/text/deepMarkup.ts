import { Parser } from "htmlparser2";

/** Far more than pages need. The parser's time grows with the square of it, and so does the stack that readers use. */
const MAX_DEPTH = 100;

/**
 * Cuts markup wherever too many elements are open, which is mostly where none are ever closed. Each part is
 * markup of its own; what was within one of the `hidden` elements stays in such an element.
 */
export function splitDeepMarkup(
  markup: string,
  { hidden = [], xmlMode = false }: { readonly hidden?: readonly string[]; readonly xmlMode?: boolean } = {},
): string[] {
  const isHidden = new Set(hidden);
  const parts: string[] = [];
  for (let start = 0, wrapper = ""; start < markup.length;) {
    let [depth, end] = [0, markup.length];
    const open: string[] = [];
    const parser = new Parser(
      {
        onopentagname(name) {
          depth += 1;
          if (depth > MAX_DEPTH && end === markup.length) {
            end = start + parser.startIndex - wrapper.length;
            parser.pause();
          } else if (isHidden.has(name)) open.push(name);
        },
        onclosetag(name) {
          depth -= 1;
          if (end === markup.length && isHidden.has(name)) open.pop();
        },
      },
      { xmlMode },
    );
    parser.write(wrapper);
    parser.end(markup.slice(start));
    parts.push(wrapper + markup.slice(start, end));
    start = end;
    wrapper = open[0] === undefined ? "" : `<${open[0]}>`;
  }
  return parts;
}
