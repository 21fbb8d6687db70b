/** What went wrong with a model, as far as it decides what comes next. */
export type ModelProblem =
  /** It may work in a moment. */
  | "unreachable"
  /** The conversation is longer than the model reads. */
  | "too-long"
  /** The quota or budget is used up. */
  | "usage-limited"
  /** Whoever set the model up must change something. */
  | "denied"
  /** The provider can't make anything of the request. */
  | "refused";

export class ModelFailure extends Error {
  readonly problem: ModelProblem;
  /** So long the provider wants to be left alone. */
  readonly retryAfterMs: number | undefined;

  constructor(problem: ModelProblem, message: string, retryAfterMs?: number) {
    super(message);
    this.problem = problem;
    this.retryAfterMs = retryAfterMs;
  }
}
