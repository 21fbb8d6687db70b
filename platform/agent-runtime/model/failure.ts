/** The category of a model error, which decides how it is handled. */
export type ModelProblem =
  /** It may work in a moment. */
  | "unreachable"
  /** The conversation is longer than the model reads. */
  | "too-long"
  /** The quota or budget is used up. */
  | "usage-limited"
  /** The model's configuration must be changed. */
  | "denied"
  /** The provider can't make anything of the request. */
  | "refused";

export class ModelFailure extends Error {
  readonly problem: ModelProblem;
  /** The delay that the provider requested before a retry. */
  readonly retryAfterMs: number | undefined;

  constructor(problem: ModelProblem, message: string, retryAfterMs?: number) {
    super(message);
    this.problem = problem;
    this.retryAfterMs = retryAfterMs;
  }
}
