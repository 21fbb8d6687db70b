/*
 * Issues letter puzzles and swaps right answers for tickets that a login can spend. Puzzles and
 * tickets wait in two stores in memory, so neither outlives the process. Each is bound to a
 * context and name, which have to be the same from issue through solve to spendTicket.
 */
import { randomInt } from "node:crypto";
import type { CodePuzzle, PuzzleVerification } from "@corvane/client-sdk/passwordLogin/types.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { Pending } from "./pending.ts";
import { drawPuzzle, PUZZLE_LETTERS } from "./puzzleImage.ts";

const PUZZLE_MS = 5 * 60_000;
const TICKET_MS = 5 * 60_000;
/**
 * With the 19 signs of PUZZLE_LETTERS this makes 19^5, about 2.5 million, solutions.
 */
const LETTERS = 5;

/** A puzzle and its ticket are good for one name within one run of an application. */
export interface PuzzleOwner {
  readonly context: string;
  readonly name: string;
}

/**
 * A missing entry has no context and so never matches; `one.name` is read only when there is an
 * entry.
 */
const isOwner = (one: PuzzleOwner | undefined, other: PuzzleOwner) =>
  one?.context === other.context && one.name === other.name;

const randomLetters = () =>
  Array.from({ length: LETTERS }, () => PUZZLE_LETTERS[randomInt(PUZZLE_LETTERS.length)]).join("");

/** What programs that guess passwords can't do, and people only now and then. */
export class Puzzles {
  readonly #puzzles: Pending<PuzzleOwner & { readonly solution: string }>;
  readonly #tickets: Pending<PuzzleOwner>;

  constructor({ now }: ControlPlane) {
    this.#puzzles = new Pending(now, PUZZLE_MS);
    this.#tickets = new Pending(now, TICKET_MS);
  }

  issue(owner: PuzzleOwner): CodePuzzle {
    const solution = randomLetters();
    const { id, expiresAt } = this.#puzzles.add({ ...owner, solution });
    const image = drawPuzzle(solution);
    return {
      required: true,
      challengeId: id,
      kind: "CODE",
      image,
      expiresAt: new Date(expiresAt).toISOString(),
    };
  }

  /** There is one answer to each. */
  solve(challengeId: string, owner: PuzzleOwner, answer: string): PuzzleVerification {
    // Taken before the checks, so a wrong answer or another owner uses the puzzle up as well.
    const puzzle = this.#puzzles.take(challengeId);
    if (!isOwner(puzzle, owner)) throw new ApiError(400, "IDENTITY_PUZZLE_EXPIRED");
    // Solutions have capitals and digits only, so "ak3ty" solves "AK3TY".
    if (puzzle?.solution !== answer.toUpperCase()) throw new ApiError(400, "IDENTITY_PUZZLE_INVALID");
    // The ticket's five minutes start now, not when the puzzle was issued.
    const { id, expiresAt } = this.#tickets.add(owner);
    return { puzzleTicket: id, expiresAt: new Date(expiresAt).toISOString() };
  }

  spendTicket(ticket: string | undefined, owner: PuzzleOwner): void {
    if (!ticket) throw new ApiError(403, "IDENTITY_PUZZLE_REQUIRED");
    if (!isOwner(this.#tickets.take(ticket), owner)) throw new ApiError(400, "IDENTITY_PUZZLE_EXPIRED");
  }
}
