/** A step of installing the vendor's command-line tool has failed. It never holds what a program printed. */
export class OstrelCliInstallationFailure extends Error {
  readonly step: string;
  /** A diagnostic code. */
  readonly reason: string;
  readonly directory: string | undefined;

  constructor(step: string, reason: string, directory?: string) {
    super("OSTREL_KELT_CLI_INSTALLATION_FAILED");
    this.step = step;
    this.reason = reason;
    this.directory = directory;
  }
}
