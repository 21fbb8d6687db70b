const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const CODE_SPAN = /(?<!`)`([^`\r\n]+)`(?!`)/g;
const LOCAL_PATH = /^(?:[a-z]:[\\/]|\\\\|\/|file:\/\/|\.[\\/])/i;

/** The lines with the paths that a note names outside code blocks and quotes, and all others. */
function* markdownLines(body: string): Generator<{ readonly line: string; readonly isText: boolean }> {
  let fence = "";
  for (const line of body.split(/(?<=\n)/)) {
    const mark = FENCE.exec(line)?.[1] ?? "";
    const isFence = mark !== "" && (fence === "" || (mark[0] === fence[0] && mark.length >= fence.length));
    yield { line, isText: !isFence && fence === "" && !/^\s*>/.test(line) };
    if (isFence) fence = fence === "" ? mark : "";
  }
}

/** A note in pieces: its text, and the code spans that name a local file by its path. */
export function* notePieces(body: string): Generator<{ readonly text: string; readonly path?: string }> {
  for (const { line, isText } of markdownLines(body)) {
    let end = 0;
    for (const { 0: span, 1: content = "", index } of isText ? line.matchAll(CODE_SPAN) : []) {
      const path = content.trim();
      yield { text: line.slice(end, index) };
      yield LOCAL_PATH.test(path) ? { text: span, path } : { text: span };
      end = index + span.length;
    }
    yield { text: line.slice(end) };
  }
}
