import { Parser, TreeFragment, type Input, type PartialParse } from "@lezer/common";

/** What lies before this is read anew block by block, which is soon done. */
const FIRST_PIECE_LENGTH = 1000;

/** The parser reads these again where a piece ends with them, since what follows may go on with them. */
const UNFINISHED = new Set(["BulletList", "OrderedList", "ListItem", "CodeBlock"]);
const MAX_BLOCKS_PASSED = 20;

/** Where a block ends at or after the position. */
function blockEnd({ tree, offset, to }: TreeFragment, position: number): number {
  let block = tree.topNode.childAfter(position + offset);
  for (let passed = 0; block && UNFINISHED.has(block.name) && passed < MAX_BLOCKS_PASSED; passed += 1)
    block = block.nextSibling;
  return block ? Math.min(block.to - offset, to) : to;
}

function inPieces(fragment: TreeFragment): readonly TreeFragment[] {
  const { from, to, tree, offset, openStart, openEnd } = fragment;
  const pieces: TreeFragment[] = [];
  for (let start = from; start < to;) {
    const end = blockEnd(fragment, 2 * Math.max(start, FIRST_PIECE_LENGTH));
    pieces.push(
      new TreeFragment(start, end, tree, offset, start === from && openStart, end === to && openEnd),
    );
    start = end;
  }
  return pieces;
}

/**
 * Markdown's parser takes over what it knows from before in groups of blocks, none larger than a quarter of the
 * text above. It looks at that text only where a piece begins: given one piece, it would take over every block of
 * a long note by itself, at every key.
 */
export class QuickReuse extends Parser {
  readonly #parser: Parser;

  constructor(parser: Parser) {
    super();
    this.#parser = parser;
  }

  override createParse(
    input: Input,
    fragments: readonly TreeFragment[],
    ranges: readonly { from: number; to: number }[],
  ): PartialParse {
    return this.#parser.createParse(input, fragments.flatMap(inPieces), ranges);
  }
}
